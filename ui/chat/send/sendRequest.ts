import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { CollectedContext, ExtraContext } from '../request/requestContext.ts'

/** What a model needs to answer, gathered from the composer, the split, its project and the workspace. */
export interface SendContext<Extras extends ExtraContext = CollectedContext> {
  extras: Extras
  modelInfo: ModelInfo
  onStreamingNodeCreated?: (messageId: string) => void
}

/** The same with a new prompt. */
export interface SendRequest<Extras extends ExtraContext = CollectedContext> extends SendContext<Extras> {
  prompt: string
  /** Called once the prompt is a message of the conversation. */
  onPromptStored?: () => void
}
