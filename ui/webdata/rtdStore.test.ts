/*
 * Checks which search settings a split starts with and what a new default does to it. The stored
 * setting is read by the defaults store, and `useRTDStore` shows that default until the split has
 * choices of its own. Database and Pinia are renewed before each test, so no loaded default
 * carries over.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, it, vi } from 'vitest'
import { nextTick } from 'vue'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { useRTDStore } from './rtdStore.ts'
import { useSearchDefaultsStore } from './searchDefaultsStore.ts'

beforeEach(async () => {
  for (const level of ['debug', 'info', 'warn'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})

/**
 * Gives two ids, one of a real split and one of a form, since the store serves both.
 */
function openSplits(): string[] {
  const session = useActiveTextConversationSession()
  session.startTransientConversation({})
  return [session.availableSplits[0]!.id, 'a form']
}

// The stored default may be a bare name or JSON. In the JSON case the options whose id matches the
// provider are laid flat beside it: `exaParams` ends up at the top level.
it.each([
  ['tavily', { searchProviderId: 'tavily', isDefaultConfigured: true }],
  ['ecosia', { isDefaultConfigured: false }],
  [JSON.stringify({ defaultSearchProvider: 'exa', defaultSearchProviderSource: 'api', advanceOptions: [{ id: 'exa', options: { exaParams: { maxResults: 3 } } }] }), { provider: 'exa', source: 'api', exaParams: { maxResults: 3 }, isEnabled: false }],
])('begins a split with the stored default %s', async (stored, expected) => {
  // Must come before `useRTDStore`, which starts loading the defaults as soon as it is created.
  await saveSettingValueByKey('rtd.defaultSearchProvider', stored)
  const [splitId] = openSplits()
  const search = useRTDStore(splitId!)
  await search.ensureLoaded()
  expect(search.rtdInfo).toMatchObject(expected)
})

it('gives a new default to the splits that do not search, and to no other', async () => {
  const [searching, idle] = openSplits().map(useRTDStore)
  await searching!.saveRTDInfo({ provider: 'exa', searchProviderId: 'exa', isEnabled: true })
  await idle!.saveRTDInfo({ provider: 'exa', searchProviderId: 'exa', isEnabled: false })
  const saved = await useSearchDefaultsStore().saveRTDProviderConfig({ provider: 'tavily', searchProviderId: 'tavily', mode: 'pull', tavilyParams: { topic: 'news' } })
  saved.unwrap()
  // The store watches the defaults, and Vue runs such watchers after the current step, so the idle
  // split has its new default only after this tick.
  await nextTick()
  expect(searching!.rtdInfo).toMatchObject({ searchProviderId: 'exa', isEnabled: true })
  expect(idle!.rtdInfo).toMatchObject({ searchProviderId: 'tavily', mode: 'pull', tavilyParams: { topic: 'news' }, isEnabled: false })
})
