import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { fetchConversationTextById, updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useOneOffMessageStreaming } from '#ui/models/call/useOneOffMessageStreaming.ts'
import { buildTitleGenerationPrompt } from '#ui/models/prompts/promptBuilders.ts'

interface TitleRequest {
  conversationId: string
  chatSplitId: string
  /** The conversation so far. */
  messages: { role: string, text: string }[]
  modelInfo: ModelInfo
  /** The title to be replaced. One that the user has given meanwhile stays. */
  provisionalTitle?: string
}

const LONGEST_TITLE = 120

/** Models like to decorate a title, or to go on after it. */
function cleanTitle(text: string): string {
  const line = text.replace(/<(think\w*)>[\s\S]*?<\/\1>/g, '').trim().split('\n')[0]!
  return line.replace(/^(?:#+\s*|title:\s*|["'“*`])+|["'”*`]+$/gi, '').trim().slice(0, LONGEST_TITLE)
}

/** Asks a model for a title and gives it to the conversation. A failure leaves the title as it is. */
export async function generateConversationTitle({ conversationId, chatSplitId, messages, modelInfo, provisionalTitle }: TitleRequest): Promise<void> {
  logInfo(`Generating title for conversation using ${modelInfo.id}`)
  const transcript = messages.filter(({ role, text }) => role !== 'system' && role !== 'tool' && text.trim()).map(({ text }) => text).join('\n\n')
  const { streamOneOffMessage } = useOneOffMessageStreaming({ conversationId, chatSplitId })
  const answer = await streamOneOffMessage({ messages: [{ role: 'user', content: await buildTitleGenerationPrompt(transcript) }], modelInfo })
  if (answer.isErr)
    return logError('Failed to generate title', answer.error)
  const title = cleanTitle(answer.value.message)
  if (!title)
    return
  const stored = await fetchConversationTextById(conversationId)
  if (provisionalTitle !== undefined && stored.isOk && stored.value?.title !== provisionalTitle)
    return
  await updateConversationText(conversationId, { title })
  useConversationTextProjectsStore().updateConversationTextNodeTitle(conversationId, title)
  const { activeConversation } = useActiveTextConversationSession()
  if (activeConversation.id === conversationId)
    activeConversation.title = title
}
