import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { useEventBus } from '@vueuse/core'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { beginningOf } from '#ui/core/beginningOf.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { runJob } from '#ui/core/jobs.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { fetchConversationTextById, updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useOneOffMessageStreaming } from '#ui/models/call/useOneOffMessageStreaming.ts'
import { buildTitleGenerationPrompt } from '#ui/models/prompts/promptBuilders.ts'
import { useModelSquadStore } from '#ui/models/squad/modelSquadStore.ts'
import { SEND_ERROR_LIFE_MS } from './reportSendError.ts'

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
/** What a message is about stands in its beginning; the rest would only cost time and money. */
const LONGEST_EXCERPT = 4000

/** The model that names a new conversation: the one assigned to it, else the split's own. */
export async function chooseTitleModel(chatSplitId: string): Promise<ModelInfo | undefined> {
  const { assignment, hadInvalidAssignment } = await useModelSquadStore().findModelSquadAssignmentWithValidation('autoTitleGeneration')
  if (hadInvalidAssignment)
    useAppToast().add({ severity: 'warn', summary: t('warning'), detail: t('modelSquad.invalidAssignment', { task: t('modelSquad.tasks.autoTitleGeneration') }), life: SEND_ERROR_LIFE_MS })
  const { languageModel, modelInfo } = useLanguageModelInfoStore(chatSplitId).languageModelInfo
  const { image, text } = languageModel?.metadata.purpose ?? {}
  const onlyDraws = image && !text
  return assignment?.modelInfo ?? (onlyDraws ? undefined : modelInfo ?? undefined)
}

/** Models like to decorate a title, or to go on after it. */
function cleanTitle(text: string): string {
  const line = text.replace(/<(think\w*)>[\s\S]*?<\/\1>/g, '').trim().split('\n')[0]!
  return beginningOf(line.replace(/^(?:#+\s*|title:\s*|["'“*`])+|["'”*`]+$/gi, '').trim(), LONGEST_TITLE)
}

/** Fires when the conversation is deleted, or when its split goes. */
function endOf({ conversationId, chatSplitId }: Pick<TitleRequest, 'conversationId' | 'chatSplitId'>) {
  const end = new AbortController()
  const stops = [
    onDeleted('conversation', ids => ids.includes(conversationId) && end.abort()),
    useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).on(({ splitIds }) => (!splitIds || splitIds.includes(chatSplitId)) && end.abort()),
  ]
  return { signal: end.signal, forget: () => stops.forEach(stop => stop()) }
}

async function nameConversation({ conversationId, chatSplitId, messages, modelInfo, provisionalTitle }: TitleRequest, abortSignal: AbortSignal): Promise<void> {
  logInfo(`Generating title for conversation using ${modelInfo.id}`)
  const excerpts = messages.filter(({ role, text }) => role !== 'system' && role !== 'tool' && text.trim()).map(({ text }) => text.slice(0, LONGEST_EXCERPT))
  const { streamOneOffMessage } = useOneOffMessageStreaming({ conversationId, chatSplitId })
  const answer = await streamOneOffMessage({ messages: [{ role: 'user', content: await buildTitleGenerationPrompt(excerpts.join('\n\n')) }], modelInfo, abortSignal })
  if (abortSignal.aborted)
    return
  if (answer.isErr)
    return logError('Failed to generate title', answer.error)
  const title = cleanTitle(answer.value.message)
  const stored = await fetchConversationTextById(conversationId)
  if (!title || abortSignal.aborted || (provisionalTitle !== undefined && stored.isOk && stored.value?.title !== provisionalTitle))
    return
  await updateConversationText(conversationId, { title })
  useConversationTextProjectsStore().updateConversationTextNodeTitle(conversationId, title)
  const { activeConversation } = useActiveTextConversationSession()
  if (activeConversation.id === conversationId)
    activeConversation.title = title
}

/** Asks a model for a title and gives it to the conversation. A failure leaves the title as it is. */
export async function generateConversationTitle(request: TitleRequest): Promise<void> {
  const end = endOf(request)
  try {
    await runJob({ name: t('conversation.naming'), isQuiet: true, leaving: 'stop', writesInto: [request.conversationId, request.chatSplitId] }, ({ signal }) => nameConversation(request, AbortSignal.any([signal, end.signal])))
  }
  catch (error) {
    logError('Failed to generate title', error)
  }
  finally {
    end.forget()
  }
}
