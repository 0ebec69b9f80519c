/*
 * Reads pages through `readWebpage` with Jina as the chosen provider, against a local test server
 * and a test workspace database. The steps build on each other: reading fails while there is no
 * key, then keys are verified and added, and only then can pages be read, one by one and as a
 * batch.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, onTestFinished, vi } from 'vitest'
import { overrideAddresses } from '#shared/addresses.ts'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { startJinaReader } from '#test/world/searchServices.ts'
import { saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { useJinaApiKeysStore } from '../keys/jinaApiKeysStore.ts'
import { readWebpage } from './readWebpage.ts'

it('reads pages with Jina once the user has chosen it and has a key', async () => {
  for (const level of ['debug', 'info'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  const reader = await startJinaReader()
  overrideAddresses({ jinaReader: reader.address })
  // Registered before the steps that may fail, so the addresses are restored and the server stops
  // even then.
  onTestFinished(async () => {
    overrideAddresses({})
    await reader.stop()
  })
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  await saveSettingValueByKey('attachmentsStudio.website.provider', 'jina')
  await expect(readWebpage('https://a.invalid')).rejects.toThrow('Add a valid Jina API key')

  const keys = useJinaApiKeysStore()
  expect(await keys.verifyKey('wrong')).toBe(false)
  expect(await keys.verifyKey('right')).toBe(true)
  // The invalid key is stored first, so the `Bearer right` header below proves that it is passed
  // over.
  await keys.addKey({ value: 'wrong', isValid: false })
  await keys.addKey({ value: 'right', isValid: true })
  expect(await readWebpage('https://a.invalid/diet?a=1', undefined, { tokenBudget: 2500 })).toMatchObject({ code: 200, data: { title: 'Quokka diet', url: 'https://a.invalid/diet?a=1', content: 'Quokkas eat leaves.', links: { Home: 'https://a.invalid/diet?a=1/home' } } })
  expect(reader.requests.at(-1)!.headers).toMatchObject({ 'authorization': 'Bearer right', 'x-token-budget': '2500' })
  await expect(readWebpage('https://a.invalid/gone')).rejects.toMatchObject({ message: 'The page could not be read', status: 422 })
  // A batch succeeds with the pages that could be read, whereas the single read above throws the
  // failure of its one page.
  const pages = await keys.fetchWebpages(['https://a.invalid/gone', 'https://a.invalid/there'])
  expect(pages.unwrap().webpageResponses.map(({ data }) => data.url)).toEqual(['https://a.invalid/there'])
})
