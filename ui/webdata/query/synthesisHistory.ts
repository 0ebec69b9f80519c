import type { ModelMessage } from 'ai'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { EnvironmentVariable } from '#ui/data/environments/environmentConfig.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { contextShieldScopedMessages } from '#ui/chat/request/contextShieldScopedMessages.ts'
import { inTurns } from '#ui/chat/request/inTurns.ts'
import { toPlainChatMessages } from '#ui/chat/request/toPlainChatMessages.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'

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

/** The conversation before the prompt as plain texts, then the question about it. What earlier searches found stays out: the replies say what counted. */
export async function synthesisHistory(
  { lineageMessageNodes, combinedEnvVars, signal }: Pick<SynthesisRequest, 'lineageMessageNodes' | 'combinedEnvVars' | 'signal'>,
  question: string,
): Promise<ModelMessage[]> {
  const earlier = lineageMessageNodes.slice(0, -1).map(node => ({ ...node, rtdId: null, knowledgeStackChunksId: null, attachments: [] }))
  const texts = earlier.length > 0
    ? toPlainChatMessages((await contextShieldScopedMessages({ lineageMessageNodes: earlier, combinedEnvVars, signal })).messages)
    : []
  const messages: typeof texts = []
  for (const text of texts) {
    const previous = messages.at(-1)
    // A reply with tools is several texts.
    if (text.role === ASSISTANT_ROLE && previous?.role === ASSISTANT_ROLE)
      previous.content += `\n\n${text.content}`
    else
      messages.push(text)
  }
  return inTurns([...messages, { role: USER_ROLE, content: question }])
}
