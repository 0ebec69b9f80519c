import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ExtraContext } from '../request/requestContext.ts'

/** A prompt that is to be answered in a split. */
export interface SubmissionRequest {
  prompt: string
  /** Writes the text as a reply and asks no model. */
  asAssistant?: boolean
  extras?: ExtraContext
  /** For personas without a model of their own. If missing, the split's model answers. */
  modelInfo?: ModelInfo | null
  /** `modelInfo` answers in place of the persona's own model, which has failed. */
  replacesOwnModel?: boolean
  /** Called once the prompt is a message of the conversation. */
  onPromptStored?: () => void
}
