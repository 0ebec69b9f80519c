import type { LanguageModelProvider, RegistryModel } from '#ui/models/providers/languageModelProvider.ts'
import type { MediaSession } from '../session/mediaSession.ts'
import type { MediaStudioHistoryItem, VideoJob } from '../session/mediaState.ts'
import type { MediaGenerationInput } from './generationInput.ts'

/** What one press of Generate asks of one model. */
export interface MediaRequest {
  session: MediaSession
  model: RegistryModel
  provider: LanguageModelProvider
  input: MediaGenerationInput
  /** How many outputs are wanted. */
  count: number
  signal: AbortSignal
  /** Stores files as soon as they are there: they are paid for. Answers why one could not be stored. */
  keep: (files: readonly unknown[], outputType: MediaStudioHistoryItem['outputType']) => Promise<string | undefined>
  /** Stores pictures that arrive after a stop: they are paid for, too. */
  keepLate: (late: Promise<readonly unknown[]>, giveUp: () => void) => void
  /** Stores where a video that is being made can be fetched, should the page end before. */
  noteJob: (job: VideoJob | undefined) => Promise<void>
}

/** The result apart from files. A failure is an answer, too: other models go on. */
export interface MediaOutcome {
  errorMessage?: string
  isAborted?: boolean
  /** The service did not answer. What it was making can still be fetched. */
  isUnreached?: boolean
  responseText?: string
}
