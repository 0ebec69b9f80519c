/*
 * Checks how the wells of the action bar are filled from stored settings and how changes get back
 * there. Each case needs a fresh start, since the state is global and reads its rows once, when it
 * is first created. Loading goes on after that, so the tests wait for isLoaded before they look at
 * the lists.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

const { VISIBLE, HIDDEN, HIDDEN_WELL_VISIBLE } = SETTINGS_KEYS.ACTION_BAR_ADD_ONS

/** The wells as a start of the program with these rows finds them. */
async function openWells(rows: Record<string, string>) {
  // Without this, the second case would get the wells of the first, as the module keeps them.
  vi.resetModules()
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  const settings = useSettingsStore()
  for (const [key, value] of Object.entries(rows))
    await settings.setSetting(key, value)
  // The modules are new, and so is their list of rooms.
  const { openRoom } = await import('#ui/core/room.ts')
  // The room must be open before the wells are created, because their default lists are computed
  // from its add-ons at that moment.
  openRoom((await import('../../room.ts')).chat)
  const { useActionBarAddOnState } = await import('./useActionBarAddOnState.ts')
  return { settings, wells: useActionBarAddOnState() }
}

// Stored lists count only as a pair: with one row missing, both wells take their defaults, while
// "[]" is a stored, empty well. The open flag is read apart from them, so it survives broken
// lists.
it.each([
  ['no rows', {}, ['model-selector'], ['system-prompt', 'sticky-prompt'], false],
  ['one row missing', { [VISIBLE]: '["sticky-prompt"]' }, ['model-selector'], ['system-prompt', 'sticky-prompt'], false],
  ['add-ons that are new since', { [VISIBLE]: '["sticky-prompt"]', [HIDDEN]: '[]' }, ['sticky-prompt', 'model-selector'], ['system-prompt'], false],
  ['an add-on that is gone', { [VISIBLE]: '["gone","model-selector"]', [HIDDEN]: '["sticky-prompt","system-prompt"]' }, ['model-selector'], ['sticky-prompt', 'system-prompt'], false],
  ['broken rows', { [VISIBLE]: '{', [HIDDEN]: '[]', [HIDDEN_WELL_VISIBLE]: '1' }, ['model-selector'], ['system-prompt', 'sticky-prompt'], true],
])('fills the wells from %s', async (_, rows, visible, hidden, isOpen) => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const { wells } = await openWells(rows)
  await vi.waitFor(() => expect(wells.isLoaded.value).toBe(true))
  expect(wells.visibleAddOnsMetadata.value.map(({ id }) => id)).toEqual(visible)
  expect(wells.hiddenAddOnsMetadata.value.map(({ id }) => id)).toEqual(hidden)
  expect(wells.state.isHiddenWellVisible).toBe(isOpen)
})

it('stores a move between the wells, and nothing before the wells are loaded', async () => {
  const { settings, wells } = await openWells({ [VISIBLE]: '["model-selector"]', [HIDDEN]: '["system-prompt","sticky-prompt","gone"]' })
  // Comes before loading has ended: it is not saved, and the stored rows then replace it.
  wells.hiddenAddOnsMetadata.value = []
  await vi.waitFor(() => expect(wells.isLoaded.value).toBe(true))
  const [systemPrompt, stickyPrompt] = wells.hiddenAddOnsMetadata.value
  wells.visibleAddOnsMetadata.value = [stickyPrompt!, ...wells.visibleAddOnsMetadata.value]
  wells.hiddenAddOnsMetadata.value = [systemPrompt!]
  // The setter does not wait for its save, so the row is polled. "gone" was not in the written
  // list but keeps its place at the end.
  await vi.waitFor(async () => expect(await settings.findSetting(HIDDEN, '')).toBe('["system-prompt","gone"]'))
  expect(await settings.findSetting(VISIBLE, '')).toBe('["sticky-prompt","model-selector"]')
})
