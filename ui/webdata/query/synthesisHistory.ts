import type { ModelMessage } from 'ai'
import type { ExtraContext } from '#ui/chat/request/requestContext.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { EnvironmentVariable } from '#ui/data/environments/environmentConfig.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { contextShieldScopedMessages } from '#ui/chat/request/contextShieldScopedMessages.ts'
import { inTurns } from '#ui/chat/request/inTurns.ts'
import { toPlainChatMessages } from '#ui/chat/request/toPlainChatMessages.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'

/** What a query is written from. */
export interface SynthesisRequest extends Pick<ExtraContext, 'crewContext' | 'personaContext'> {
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
  { lineageMessageNodes, combinedEnvVars, crewContext, personaContext, signal }: Omit<SynthesisRequest, 'originalQuery' | 'modelInfo' | 'synthesizePrompt'>,
  question: string,
): Promise<ModelMessage[]> {
  const prompt = lineageMessageNodes.at(-1)
  const told = await contextShieldScopedMessages({
    lineageMessageNodes: lineageMessageNodes.map(node => ({
      ...node,
      // Only emptied: without the prompt, the reply above it would be told even if a context shield hides it.
      ...node === prompt && { content: [], liveContextResultsIds: null },
      rtdId: null,
      knowledgeStackChunksId: null,
      attachments: [],
    })),
    combinedEnvVars,
    crewContext,
    personaContext,
    signal,
  })
  const messages: ReturnType<typeof toPlainChatMessages> = []
  for (const text of toPlainChatMessages(told.messages)) {
    const previous = messages.at(-1)
    // A reply with tools is several texts.
    if (text.role === ASSISTANT_ROLE && previous?.role === ASSISTANT_ROLE)
      previous.content += `\n\n${text.content}`
    else
      messages.push(text)
  }
  return inTurns([...messages, { role: USER_ROLE, content: question }])
}
