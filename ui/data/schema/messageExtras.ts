import type { ShortenedPrompt } from './messageRecords.ts'
import type { UserPersonaInfo } from './selections.ts'

/** The persona that answers. */
export interface PersonaContext {
  id: string
  name: string
  runAsAutoResponder?: boolean
  contextMessagesCount?: number
  hideAndIsolateSystemPrompt?: boolean
  isolateResponse?: boolean
}

/** What a message remembers beside its content. Keys that are not listed belong to other rooms and stay untouched. */
export interface MessageExtras {
  isStreaming?: boolean
  status?: string | null
  errorMessage?: string | null
  /** Whether a reply was whole before "Continue" added to it. */
  wasWhole?: boolean
  /** Why a reply is not whole: it was too long, withheld or empty, or it needed more tool calls than are allowed. "refused" is a failure: the provider did not take the key. */
  endReason?: 'length' | 'content-filter' | 'empty' | 'steps' | 'refused' | null
  /** The model got only a part of the conversation. */
  shortened?: ShortenedPrompt | null
  /** The model cannot see and answered without the pictures. */
  withoutPictures?: boolean | null
  providerMetadata?: Record<string, unknown> | null
  sources?: unknown[] | null
  personaContext?: PersonaContext | null
  /** The user persona in effect when a user message was written. */
  userPersonaContext?: Partial<UserPersonaInfo> | null
  /** A prompt written on behalf of a crew persona. */
  hiddenFromCrewContext?: boolean
  sentAsAssistant?: boolean
  crewTargetPersonaIds?: string[]
  isFewShotPrompt?: boolean
  /** The persona whose example it is. */
  fewShotPersonaId?: string
  isManuallyEdited?: boolean
  isBookmarked?: boolean
  /** Shown for the branch instead of U1, A2 and the like. */
  branchLabel?: string | null
  [key: string]: unknown
}

/** The names that are listed above, without those of other rooms. */
export type KnownMessageExtra = keyof { [Name in keyof MessageExtras as string extends Name ? never : Name]: true }
