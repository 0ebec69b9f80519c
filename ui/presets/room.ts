/*
 * Registers presets with the rest of the app: commands, a conversation menu, dialogs, an
 * attachment holder and answers to questions that other rooms ask. Commands either open a preset
 * through the store or set a ref of `presetDialogs.ts`, and those refs carry the request to the
 * dialogs.
 */
import type { Room } from '#ui/core/room.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { openedHub, savingSplits } from './presetDialogs.ts'
import { presetHolder } from './presetHolder.ts'
import { presetMenu } from './presetMenu.ts'
import { useSplitPresetsStore } from './splitPresetsStore.ts'

function choosablePresets() {
  const store = useSplitPresetsStore()
  // Starts the reading without waiting, so the choices are those already loaded.
  void store.ensureLoaded()
  return store.splitPresets.map(({ id, name }) => ({ id, label: name, execute: () => store.openSplitPreset(id) }))
}

/** Arrangements of splits that are kept under a name and open as a new conversation. */
export const presets: Room = {
  name: 'presets',
  commands: [
    {
      name: 'openSplitPreset',
      section: 'create',
      icon: 'tabler:columns-3',
      keywords: ['open', 'preset', 'splits', 'arrangement', 'template'],
      isVisible: ({ hasBlockingOverlay }) => !hasBlockingOverlay,
      choices: choosablePresets,
    },
    {
      name: 'saveSplitsAsPreset',
      section: 'create',
      icon: 'tabler:device-floppy',
      keywords: ['preset', 'splits', 'save'],
      // Saving needs splits on screen, hence the check of the route that the other two commands do
      // without.
      isVisible: ({ isConversationRoute, hasBlockingOverlay }) =>
        isConversationRoute && !hasBlockingOverlay && !useActiveTextConversationSession().isAgentModeSession,
      // An empty object asks to save as a new preset, while the menu's edit command passes an
      // existing one.
      execute: () => void (savingSplits.value = {}),
    },
    {
      name: 'manageSplitPresets',
      icon: 'tabler:columns-3',
      keywords: ['preset', 'splits', 'edit', 'import', 'export'],
      isVisible: ({ hasBlockingOverlay }) => !hasBlockingOverlay,
      execute: () => void (openedHub.value = {}),
    },
  ],
  conversationMenus: [presetMenu],
  dialogs: [() => import('./PresetDialogs.vue')],
  attachmentHolders: [presetHolder],
  answers: {
    // Imported on demand, so the code for opening is loaded when a preset is first opened.
    findPresetSplits: id => import('./openPreset.ts').then(m => m.findPresetSplits(id)),
    afterPreset: (...args) => import('./openPreset.ts').then(m => m.takeOverShadowPersona(...args)),
  },
}
