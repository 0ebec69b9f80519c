/*
 * Builds the preset part of the conversation menu from what the store holds at that moment.
 * Choosing a preset goes through the store, while saving and managing only set the refs in
 * `presetDialogs.ts`.
 */
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { openedHub, savingSplits } from './presetDialogs.ts'
import { useSplitPresetsStore } from './splitPresetsStore.ts'

/** The menu lists only the newest: the command palette and the hub have all presets. */
const LISTED = 15

/** The presets in the menu of the open conversation. */
export function presetMenu(): MenuItem[] {
  const store = useSplitPresetsStore()
  // Not awaited, as a menu is built synchronously: before the first reading ends, no presets are
  // listed.
  void store.ensureLoaded()
  const { isAgentModeSession } = useActiveTextConversationSession()
  // The store lists the oldest first. Of 20 presets this takes the 6th to the 20th and shows the
  // 20th on top.
  const newest = store.splitPresets.slice(-LISTED).reverse()
  return [{
    label: t('splitPreset.title', {}, 2),
    icon: 'tabler:columns-3',
    items: [
      ...newest.map((preset): MenuItem => ({
        label: preset.name,
        command: () => void store.openSplitPreset(preset.id),
        editCommand: () => void (savingSplits.value = { preset }),
      })),
      { separator: true, visible: newest.length > 0 },
      {
        label: t('conversationActions.saveSplitsAs'),
        icon: 'tabler:device-floppy',
        visible: !isAgentModeSession,
        command: () => void (savingSplits.value = {}),
      },
      { label: t('splitPreset.manage'), icon: 'tabler:settings', command: () => void (openedHub.value = {}) },
    ],
  }]
}
