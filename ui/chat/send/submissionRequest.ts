import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ExtraContext } from '../request/requestContext.ts'

/** A prompt that is to be answered in a split. */
export interface SubmissionRequest {
  prompt: string
  /** Writes the text as a reply and asks no model. */
  asAssistant?: boolean
  extras?: ExtraContext
  /** For speakers without a model of their own; else the split's answers. */
  modelInfo?: ModelInfo | null
  /** That model answers in place of a speaker's own, which has failed. */
  replacesOwnModel?: boolean
}
