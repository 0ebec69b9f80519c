import { tryParseJson } from '../json.ts'

const FEATURE_CHAT_HANDOFF_STORAGE_KEY = 'vorn.featureChatHandoff'
/** Session storage: the persona that the first conversation after the welcome pages starts with. */
export const ONBOARDING_PERSONA_HANDOFF_STORAGE_KEY = 'vorn.onboardingPersonaId'

/** What a studio tells the conversation that it opens. */
export interface FeatureChatHandoff {
  /** `handoffKind` of the kind of conversation; without it a plain chat opens. */
  conversationKind?: string
  personaId?: string
  crewId?: string
  knowledgeStackId?: string
  toolsetId?: string
  liveContextId?: string
  /** A prompt of the library, for the prompt field. */
  promptText?: string
  slashCommandName?: string
  turnstile?: { entries: unknown[], fallbackModelInfo?: unknown, userInputVariables?: Record<string, unknown> }
  /** The composer's add-on that opens with the chat. */
  addOnId?: string
}

const keyOf = (conversationId?: string) => conversationId ? `${FEATURE_CHAT_HANDOFF_STORAGE_KEY}.${conversationId}` : FEATURE_CHAT_HANDOFF_STORAGE_KEY

export function setFeatureChatHandoff(handoff: FeatureChatHandoff, conversationId?: string): void {
  sessionStorage.setItem(keyOf(conversationId), JSON.stringify(handoff))
}

export function getFeatureChatHandoff(conversationId?: string): FeatureChatHandoff | null {
  return tryParseJson(sessionStorage.getItem(keyOf(conversationId))) as FeatureChatHandoff | null
}

/** Reads the handoff and removes it. */
export function takeFeatureChatHandoff(conversationId?: string): FeatureChatHandoff | null {
  const handoff = getFeatureChatHandoff(conversationId)
  sessionStorage.removeItem(keyOf(conversationId))
  return handoff
}
