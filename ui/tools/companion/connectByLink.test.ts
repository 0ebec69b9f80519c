/*
 * Follows companion links with a stubbed `fetch` and a question that nobody answers, and looks at
 * what was asked, sent and stored. Before each test the companion on port 1 is saved with the
 * token `own`, so a link to that host is already known.
 */
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { companion } from '#ui/data/tools/companion.ts'
import { fetchLanguageModelProviders } from '#ui/models/records/languageModelProviders.ts'
import { usePelloreStore } from '../servers/pelloreStore.ts'
import { followConnectionLink } from './connectByLink.ts'

const fetched = vi.fn(async (_address: URL) => Response.json({ name: 'Vorn Pellore', url: 'http://localhost:1', features: {} }))
/**
 * Records the question but never calls `onConfirm`, so a test that reaches it stands where the
 * user has not yet agreed.
 */
const confirmAction = vi.fn(async (_question: { message: string }) => {})

beforeEach(async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  vi.stubGlobal('fetch', fetched)
  await usePelloreStore().saveConnectionInfo({ host: 'http://localhost:1', token: 'own' })
})
afterEach(() => {
  vi.unstubAllGlobals()
  // Clears the recorded calls but keeps the stubbed answers.
  vi.clearAllMocks()
})

/**
 * The address must already have a query, since `ife` is appended with `&`. Its value is encoded
 * twice: the query parser takes off one layer and `readConnectionLink` the other. The whole is
 * then base64.
 */
const follow = (address: string, endpoint = '') => followConnectionLink(btoa(`${address}&ife=${encodeURIComponent(encodeURIComponent(endpoint))}`), { confirmAction })

it.each([
  ['another program', 'https://elsewhere.test?token=a', '', ['https://elsewhere.test', 'http://localhost:1']],
  ['models elsewhere', 'http://localhost:1?token=a', 'https://elsewhere.test/localhost', ['https://elsewhere.test']],
])('asks before a link connects %s, and sends and keeps nothing until then', async (_, address, endpoint, hosts) => {
  await follow(address, endpoint)
  for (const host of hosts)
    expect(confirmAction.mock.calls[0]![0].message).toContain(host)
  expect(fetched).not.toHaveBeenCalled()
  expect(companion).toMatchObject({ host: 'http://localhost:1', token: 'own' })
  expect((await fetchLanguageModelProviders()).unwrap()).toEqual([])
})

// One row has the variable in the token, the other in the endpoint; either way the link is dropped
// before a question is asked.
it.each([
  ['http://localhost:1?token={VORN_OPENAI_API_KEY}', ''],
  ['http://localhost:1?token=a', 'http://localhost:2/{VORN_OPENAI_API_KEY}'],
])('follows no link that calls for a variable: %s %s', async (address, endpoint) => {
  await follow(address, endpoint)
  expect(fetched).not.toHaveBeenCalled()
  expect(confirmAction).not.toHaveBeenCalled()
})

it('connects to the saved program at once', async () => {
  await follow('http://localhost:1?token=new')
  expect(confirmAction).not.toHaveBeenCalled()
  expect(companion).toMatchObject({ token: 'new', isConnected: true })
})
