import type { KindFlags } from '#ui/chat/session/conversationKinds.ts'
import * as types from '#ui/core/constants/conversationTypes.ts'

export type NewItemType = 'conversation' | 'forge' | 'persona' | 'crew' | 'agent' | 'media'

export interface NewItemKind {
  type: NewItemType
  icon: string
  label: string
  /** The conversation's stored type. */
  storedType: string | null
  /** Its flag in the open session; a plain chat has none. */
  flag?: keyof KindFlags
  /** What the address of a new one says. */
  query?: string
}

const create = (name: string) => `studio3.conversation.create.${name}`

/** The kinds of conversations, as the tree draws them and the new-item menu offers them. */
export const NEW_ITEM_KINDS: NewItemKind[] = [
  { type: 'conversation', icon: 'tabler:message-circle', label: create('newConversation'), storedType: null },
  { type: 'forge', icon: 'tabler:writing', label: create('newForgeCanvas'), storedType: types.CONVERSATION_TEXT_TYPE_FORGE_CANVAS, flag: 'isForgeCanvas', query: 'fc' },
  { type: 'persona', icon: 'tabler:user-scan', label: create('newPersonaConversation'), storedType: types.CONVERSATION_TEXT_TYPE_PERSONA, flag: 'isPersonaMode', query: 'pm' },
  { type: 'crew', icon: 'tabler:users-group', label: create('newCrewConversation'), storedType: types.CONVERSATION_TEXT_TYPE_CREW, flag: 'isCrewSession', query: 'crew' },
  { type: 'agent', icon: 'IconAgentMode', label: create('newAgentSession'), storedType: types.CONVERSATION_TEXT_TYPE_AGENT_MODE, flag: 'isAgentMode', query: 'cd' },
  { type: 'media', icon: 'tabler:photo-video', label: create('newMediaSession'), storedType: types.CONVERSATION_TEXT_TYPE_IMAGE_STUDIO, flag: 'isImageStudioSession', query: 'is' },
]

/** The kinds that this build can start. A room that brings another one adds it here; agents need a desktop process. */
const AVAILABLE_TYPES: NewItemType[] = ['conversation']

export const availableKinds = (): NewItemKind[] => NEW_ITEM_KINDS.filter(({ type }) => AVAILABLE_TYPES.includes(type))

export const kindOfStoredType = (storedType: string | null): NewItemKind => NEW_ITEM_KINDS.find(kind => kind.storedType === storedType) ?? NEW_ITEM_KINDS[0]!
