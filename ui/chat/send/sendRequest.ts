import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ExtraContext } from '../request/requestContext.ts'

/** What a model needs to answer, gathered from the composer, the split, its project and the workspace. */
export interface SendContext {
  extras: ExtraContext
  modelInfo: ModelInfo
  onStreamingNodeCreated?: (messageId: string) => void
}

/** The same with a new prompt. */
export interface SendRequest extends SendContext {
  prompt: string
  /** Called once the prompt is a message of the conversation. */
  onPromptStored?: () => void
}
