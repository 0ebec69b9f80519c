import type { ModelMessage } from 'ai'
import type { ShortenedPrompt } from '#ui/data/schema/messageRecords.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { SYSTEM_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { textOfEndReason } from '#ui/models/call/reply/replyEnd.ts'
import { useOneOffMessageStreaming } from '#ui/models/call/useOneOffMessageStreaming.ts'
import { buildContextSummaryShieldPrompt } from '#ui/models/prompts/promptBuilders.ts'
import { isIsolated } from '../request/scopedMessages.ts'

interface SummaryRequest {
  modelInfo: ModelInfo
  /** From the root to the message whose shield gets the summary. */
  lineageMessageNodes: MessageNode[]
  targetShieldMessageId: string
  abortSignal?: AbortSignal
}

/** What a new shield sums up: the summary of the shield before it and the messages since. */
export function textToSummarize({ lineageMessageNodes, targetShieldMessageId }: Pick<SummaryRequest, 'lineageMessageNodes' | 'targetShieldMessageId'>): string {
  const target = lineageMessageNodes.findIndex(({ id }) => id === targetShieldMessageId)
  const end = target < 0 ? lineageMessageNodes.length : target + 1
  const previous = lineageMessageNodes.slice(0, Math.max(target, 0)).findLastIndex(({ contextShieldInfo }) => contextShieldInfo?.isEnabled)
  const texts = lineageMessageNodes.slice(previous + 1, end)
    .filter(node => node.role !== SYSTEM_ROLE && !isIsolated(node) && !node.extras?.hiddenFromCrewContext)
    .map(({ content }) => getMessageContentText(content).trim())
  return [lineageMessageNodes[previous]?.contextShieldInfo?.contextSummary, ...texts].filter(Boolean).join('\n\n')
}

/** Asks a model for the summary that stands in for the conversation before a context shield. */
export async function generateContextShieldSummary(
  { modelInfo, abortSignal, ...lineage }: SummaryRequest,
  ids: { chatSplitId: string, conversationId: string },
): Promise<Result<{ message: string, shortened?: ShortenedPrompt }>> {
  logInfo('Generating context shield summary using %o', modelInfo.id)
  const prompt: ModelMessage = { role: 'user', content: await buildContextSummaryShieldPrompt(textToSummarize(lineage)) }
  const answer = await useOneOffMessageStreaming(ids).streamOneOffMessage({ messages: [prompt], modelInfo, abortSignal })
  // An empty summary would hide all that was said.
  return answer.chain(({ message }) => message.trim() ? answer : Result.err(new Error(textOfEndReason('empty'))))
}
