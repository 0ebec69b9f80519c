/*
 * Checks the frame's shared flags through the settings store on a test database: that closing
 * navigable surfaces spares forms, and how the knowledge stack mode is settled. Each test starts
 * with a newly opened database, a new Pinia and cleared mode state.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { clearKeyedState } from './keyedState.ts'
import { openRoomForTest } from './room.ts'
import { SETTINGS_KEYS } from './settings/settingKeys.ts'
import { useSettingsStore } from './settings/settingsStore.ts'
import { useUiFlags } from './uiFlags.ts'

describe('flags of the frame', () => {
  beforeEach(async () => {
    await openTestWorkspaceDb()
    setActivePinia(createPinia())
    // Loading returns at once when the loaded flag is set, so without this the first row of the
    // table below would decide the result of the others.
    clearKeyedState('knowledge-stack-ui-mode', 'knowledge-stack-ui-mode-loaded')
  })

  it('leaves forms open when it closes what navigation replaces', () => {
    const flags = useUiFlags()
    flags.isLogViewerVisible.value = true
    flags.showWorkspaceFormDialog()
    useUiFlags().closeCommandPaletteNavigableSurfaces()
    expect([flags.isLogViewerVisible.value, flags.workspaceFormDialogDetails.value.visibility]).toEqual([false, true])
  })

  // A stored 'V2' is a text but not exactly 'v2', so it gives 'v1', although the detection would
  // answer 'v2'.
  it.each([
    ['the stored mode', 'v2', async () => 'v1' as const, 'v2'],
    ['the older mode for a text it does not know', 'V2', async () => 'v2' as const, 'v1'],
    ['the detected mode when none is stored', null, async () => 'v2' as const, 'v2'],
    ['the older mode when the detection fails', null, () => Promise.reject(new Error('no database')), 'v1'],
  ])('takes %s', async (_, stored, detect, expected) => {
    const closeRoom = openRoomForTest({ answers: { detectKnowledgeStackUiMode: detect } })
    await useSettingsStore().setSetting(SETTINGS_KEYS.KNOWLEDGE_STACK.UI_MODE, stored, false)
    const flags = useUiFlags()
    await flags.loadKnowledgeStackUiMode()
    closeRoom()
    expect(flags.knowledgeStackUiMode.value).toBe(expected)
  })
})
