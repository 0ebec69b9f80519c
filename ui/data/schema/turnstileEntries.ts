import type { ModelInfo } from './modelInfo.ts'
import type { AttachmentReference, DynamicAttachmentSelection, KnowledgeStacksInfo, LiveContextsInfo, RtdInfo, ToolsetsInfo } from './selections.ts'

/** The steps of a turnstile, as its row keeps them. */
export type TurnstileEntry = TurnstileMessageEntry | TurnstilePersonaEntry | TurnstileMetaEntry

export interface TurnstileStepOptions {
  id?: string
  delayInSeconds?: number
  pauseAfter?: boolean
  /** The author's own; sent nowhere. */
  note?: string
  /** Where "Go to Label" leads. */
  label?: string
}

/** A prompt with the context of the composer that it came from. */
export interface TurnstileMessageEntry extends TurnstileStepOptions {
  isMeta?: false
  personaId?: undefined
  prompt: string
  partialModelInfo?: ModelInfo | null
  partialSelectableAttachments?: AttachmentReference[] | null
  partialAttachmentsStudioDynamicSelection?: DynamicAttachmentSelection | null
  partialRTDInfo?: RtdInfo | null
  partialToolsetsInfo?: ToolsetsInfo | null
  partialLiveContextsInfo?: LiveContextsInfo | null
  partialKnowledgeStacksInfo?: KnowledgeStacksInfo | null
  /** The variable that takes the output. */
  saveOutputAs?: string
  outputTransformer?: TurnstileOutputTransformer
  onError?: 'stop' | 'retryOnce' | 'fallbackModel'
  fallbackModelInfo?: ModelInfo | null
  /** Puts the prompt into the conversation as a reply, without asking a model. */
  sendAsRole?: 'assistant'
}

export interface TurnstilePersonaEntry extends TurnstileStepOptions {
  isMeta?: false
  personaId: string
  prompt?: string
}

export type TurnstileMetaEntry = TurnstileStepOptions & { isMeta: true } & (
  | { type: 'c' | 'r' | 'cs' | 'css', repeat?: number }
  | { type: 'if', condition: TurnstileCondition, onPass?: TurnstileBranch, onFail?: TurnstileBranch, skipCount?: number, gotoLabel?: string }
  | { type: 'loopStart', loopId: string, maxIterations?: number, exitCondition?: TurnstileCondition }
  | { type: 'loopEnd', loopId: string }
  | { type: 'checkpoint', checkpointMessage?: string, autoContinueSeconds?: number, promptForVariables?: string[] }
)

export type TurnstileBranch = 'continue' | 'pause' | 'stop' | 'skipNext' | 'gotoLabel'

export interface TurnstileCondition {
  target: 'assistant' | 'user' | 'variable'
  /** The variable's name, for the target "variable". */
  variable?: string
  kind: 'contains' | 'notContains' | 'equals' | 'startsWith' | 'endsWith' | 'regex'
  pattern: string
  caseSensitive?: boolean
}

export interface TurnstileOutputTransformer { type: 'jsonPath' | 'regex' | 'slice', pattern: string }
