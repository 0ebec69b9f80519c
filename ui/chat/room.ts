/*
 * Declares what conversations contribute to the program as one object of data and functions: their
 * kinds, a command, a page, composer entries and a strip above the composer. Vue components and
 * the code behind `changedChoices` stand behind dynamic imports inside functions, so loading this
 * module does not load them by itself. Calling such a function starts the import and gives a
 * promise; `changedChoices` then hands its arguments on to the loaded module. The mini map command
 * is the exception: its code is here and works on the settings store.
 */
import type { Room } from '#ui/core/room.ts'
import { CONVERSATION_TEXT_TYPE_VAPOR } from '#ui/core/conversations/conversationTypes.ts'
import { SETTINGS_KEYS } from '#ui/data/settings/settingKeys.ts'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'

/**
 * The store is asked for when the command runs, not when the module loads, so declaring the room
 * needs no store.
 */
function toggleMiniMap(): void {
  const settings = useSettingsStore()
  // The setting is written as text: '0' when the map is on, '1' when it is off. Nothing waits for
  // the write.
  void settings.setSetting(SETTINGS_KEYS.ENABLE_MINI_MAP, settings.isMiniMapEnabled ? '0' : '1')
}

/** Conversations: their page, the splits in it, and all that a prompt goes through. */
export const chat: Room = {
  name: 'chat',
  conversationKinds: [
    { id: 'conversation', storedType: null, order: 10, icon: 'tabler:message-circle', label: 'studio3.conversation.create.newConversation' },
    // No label: a menu entry of its own begins and ends it.
    { id: 'vapor', storedType: CONVERSATION_TEXT_TYPE_VAPOR, order: 20, flag: 'isVapor', mnemonic: 'v', icon: 'tabler:droplet' },
  ],
  commands: [{ name: 'toggleMiniMap', section: 'settings', icon: 'tabler:map', keywords: ['map', 'messages', 'overview'], execute: toggleMiniMap }],
  answers: { changedChoices: (...args) => import('./session/projectChoices.ts').then(m => m.changedChoices(...args)) },
  squadTasks: ['autoTitleGeneration', 'contextShieldSummaryGeneration'],
  pages: [{ path: '/c/t/:conversationId', layout: 'shell', page: () => import('./page/ConversationPage.vue') }],
  composer: [
    { id: 'model-selector', order: 10, group: 'model', defaultVisible: true, button: () => import('./composer/addOns/ModelAddOn.vue') },
    {
      id: 'system-prompt',
      order: 30,
      group: 'model',
      defaultVisible: false,
      button: () => import('./composer/addOns/SystemPromptAddOn.vue'),
      menuEntry: { label: 'systemPrompt', icon: 'tabler:robot-face' },
      dialog: () => import('./messages/systemPrompt/SystemPromptDrawer.vue'),
    },
    {
      id: 'sticky-prompt',
      order: 100,
      group: 'model',
      defaultVisible: false,
      button: () => import('./composer/addOns/StickyPromptMenu.vue'),
      menuEntry: { label: 'stickyPrompt.title', icon: 'tabler:pin' },
      dialog: () => import('./composer/addOns/StickyPromptDialog.vue'),
    },
  ],
  composerStrips: [{ place: 'above', order: 90, component: () => import('./composer/addOns/StickyPromptPanel.vue') }],
}
