/*
 * Describes to the app what personas and crews add to it: pages, conversation kinds, composer
 * buttons, message add-ons and answers to questions from other rooms. It is mostly data.
 * Components and most functions sit behind dynamic imports, so their code loads when they are
 * first called for; only the few helpers imported at the top load along with the room.
 */
import type { Room } from '#ui/core/room.ts'
import { CONVERSATION_TEXT_TYPE_CREW, CONVERSATION_TEXT_TYPE_PERSONA } from '#ui/core/conversations/conversationTypes.ts'
import { fetchPersonaTagNames } from '#ui/data/tags/tags.ts'
import { personaHolder } from './library/personaHolder.ts'
import { memoryMenu } from './users/memories/memoryMenu.ts'

/**
 * Both conversation kinds share this component for a split without messages.
 */
const emptySplit = () => import('./chat/EmptySpeakerSplit.vue')

/** Who answers and who asks: personas and crews of a chat, and the user's own personas. */
export const personas: Room = {
  name: 'personas',
  commands: [{
    name: 'openPersonas',
    icon: 'tabler:user-scan',
    keywords: ['personas', 'crews'],
    to: '/persona-studio',
    shortcutId: 'navigation.open-personas',
  }],
  pages: [
    { path: '/persona-studio/:section?', layout: 'panel', page: () => import('./studio/assistants/AssistantStudio.vue') },
    { path: '/persona-studio/crews/:section?', layout: 'panel', page: () => import('./studio/crews/CrewStudio.vue') },
    { path: '/persona-studio/users/:section?', layout: 'panel', page: () => import('./users/studio/UserPage.vue') },
  ],
  footer: [{ id: 'persona', order: 58, label: 'personaStudio.title', icon: 'tabler:user-scan', route: '/persona-studio' }],
  conversationKinds: [
    {
      id: 'persona',
      storedType: CONVERSATION_TEXT_TYPE_PERSONA,
      flag: 'isPersonaMode',
      mnemonic: 'pm',
      handoffKind: 'personaMode',
      order: 40,
      icon: 'tabler:user-scan',
      label: 'studio3.conversation.create.newPersonaConversation',
      emptyState: emptySplit,
    },
    {
      id: 'crew',
      storedType: CONVERSATION_TEXT_TYPE_CREW,
      flag: 'isCrewSession',
      mnemonic: 'crew',
      handoffKind: 'crewMode',
      order: 50,
      icon: 'tabler:users-group',
      label: 'studio3.conversation.create.newCrewConversation',
      emptyState: emptySplit,
      // Only crews refuse a further split; the persona kind sets no such rule.
      mayAddSplit: () => false,
    },
  ],
  composer: [
    {
      id: 'persona',
      order: 80,
      group: 'model',
      defaultVisible: false,
      // With `defaultVisible: false` above, this button is hidden until chosen, while the one for
      // the user's own persona is shown from the start.
      button: () => import('./chat/PersonaButton.vue'),
      menuEntry: { label: 'persona.title', icon: 'tabler:user-scan' },
      // Not the component that `personaPicker` below answers with: this one belongs to the
      // composer, that one is handed to whoever asks.
      picker: () => import('./chat/SpeakerPicker.vue'),
    },
    {
      id: 'user-persona',
      order: 85,
      group: 'model',
      defaultVisible: true,
      button: () => import('./users/chat/UserPersonaSelectorButton.vue'),
      menuEntry: { label: 'userPersonas.title', icon: 'tabler:user-circle' },
      picker: () => import('./users/chat/UserPersonaSelector.vue'),
      // Only this entry has a status component beside its button and picker.
      status: () => import('./users/chat/UserPersonaStatus.vue'),
    },
  ],
  composerStrips: [{ place: 'above', order: 20, component: () => import('./chat/SpeakerStrip.vue') }],
  conversationButtons: [() => import('./shadow/ShadowPersonaButton.vue')],
  conversationPanels: [() => import('./shadow/ShadowPersonaPanel.vue')],
  restsOnArrival: [db => import('#ui/data/personas/shadowPersonas.ts').then(m => m.putShadowPersonasToRest(db))],
  onReplyBegun: [reply => import('./shadow/shadowPersonasStore.ts').then(m => m.useShadowPersonasStore().onReplyBegun(reply))],
  openSplit: [
    splitId => import('./chat/restoreSpeakers.ts').then(m => m.restoreSpeakers(splitId)),
    splitId => import('./users/chat/splitUserPersona.ts').then(m => m.restoreUserPersona(splitId)),
  ],
  messageAddOns: [
    { id: 'persona', place: 'face', component: () => import('./chat/PersonaFace.vue'), isShown: ({ node }) => Boolean(node.extras?.personaContext) },
    {
      id: 'mentioned-personas',
      place: 'above',
      component: () => import('./chat/MentionedPersonas.vue'),
      // A missing list and an empty one both hide the add-on: `undefined` and 0 become false,
      // while two ids give 2 and show it.
      isShown: ({ node }) => Boolean(node.extras?.crewTargetPersonaIds?.length),
    },
  ],
  attachmentHolders: [personaHolder],
  messageMenus: [memoryMenu],
  squadTasks: ['personaStudio', 'userPersonaMemoryExtraction'],
  answers: {
    // These functions are looked up by name through `answerOf`, so a renamed key has to be renamed
    // where it is asked for, too. As each imports its module first, the caller gets a promise even
    // where the function itself answers at once.
    activePersona: splitId => import('./chat/activePersona.ts').then(m => m.findActivePersona(splitId)),
    activeCrew: splitId => import('./chat/activeCrew.ts').then(m => m.findActiveCrew(splitId)),
    // Hands all arguments on unchanged, so the signature is that of `findCalledMembers`.
    parseCrewMentions: (...args) => import('./chat/calledMembers.ts').then(m => m.findCalledMembers(...args)),
    fetchTagsOfPersonas: fetchPersonaTagNames,
    personaPicker: () => import('./chat/PersonaSelector.vue'),
    findUserPersona: (...args) => import('./users/chat/splitUserPersona.ts').then(m => m.findUserPersona(...args)),
  },
}
