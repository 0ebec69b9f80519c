import { createPinia, setActivePinia } from 'pinia'
import { afterEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { companion } from '#ui/core/companion.ts'
import { usePelloreStore } from './pelloreStore.ts'

afterEach(() => vi.unstubAllGlobals())

it('sends tools and their keys to no other address before that has told who it is', async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  vi.stubGlobal('fetch', async () => Response.json({ name: 'ZideZarezi', url: 'http://localhost:1', features: {} }))
  const pellore = usePelloreStore()
  const refuse = vi.fn(async () => false)
  const file = (host: string, token = 'a') => new File([JSON.stringify({ host, token })], 'vorn.pellore')

  await pellore.tryConnect({ host: 'http://localhost:1', token: 'a' })
  await pellore.importAndApplyPelloreInfo(file('http://localhost:1/'), refuse)
  expect(companion.isConnected).toBe(true)
  await pellore.importAndApplyPelloreInfo(file('https://elsewhere.test'), refuse)
  expect(companion).toMatchObject({ host: 'https://elsewhere.test', isConnected: false })

  expect(refuse).not.toHaveBeenCalled()
  await pellore.importAndApplyPelloreInfo(file('https://elsewhere.test', '{VORN_OPENAI_API_KEY}'), refuse)
  expect(refuse).toHaveBeenCalledWith([expect.stringContaining('OPENAI_API_KEY to https://elsewhere.test')])
  expect(companion.token).toBe('{ VORN_OPENAI_API_KEY}')
})
