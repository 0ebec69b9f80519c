import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { EnvironmentVariable } from '#ui/core/environments/environmentConfig.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { contextShieldScopedMessages } from '#ui/chat/request/contextShieldScopedMessages.ts'
import { toPlainChatMessages } from '#ui/chat/request/toPlainChatMessages.ts'

/** What a query is written from. */
export interface SynthesisRequest {
  /** What the user wrote. */
  originalQuery: string
  /** The conversation up to that message. */
  lineageMessageNodes: readonly MessageNode[]
  modelInfo: ModelInfo
  /** What the model is told to write. */
  synthesizePrompt: string
  combinedEnvVars?: EnvironmentVariable[]
  signal?: AbortSignal
}

/** The conversation before the prompt as plain texts. What earlier searches found stays out: the replies say what counted. */
export async function synthesisHistory({ lineageMessageNodes, combinedEnvVars, signal }: Pick<SynthesisRequest, 'lineageMessageNodes' | 'combinedEnvVars' | 'signal'>) {
  const earlier = lineageMessageNodes.slice(0, -1).map(node => ({ ...node, rtdId: null, knowledgeStackChunksId: null, attachments: [] }))
  return earlier.length > 0 ? toPlainChatMessages((await contextShieldScopedMessages({ lineageMessageNodes: earlier, combinedEnvVars, signal })).messages) : []
}
