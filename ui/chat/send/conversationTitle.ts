import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { useEventBus } from '@vueuse/core'
import { toRaw } from 'vue'
import { runJob } from '#ui/core/background/jobs.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'
import { fetchConversationTextById, updateConversationText } from '#ui/data/conversations/conversationTexts.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useOneOffMessageStreaming } from '#ui/models/call/useOneOffMessageStreaming.ts'
import { readTaggedLine, USE_TAGS } from '#ui/models/oneShot/taggedAnswer.ts'
import { buildTitleGenerationPrompt } from '#ui/models/prompts/promptBuilders.ts'
import { untilUnlocked } from '#ui/models/registry/untilUnlocked.ts'
import { withoutStickyPrompt } from '../request/stickyPrompt.ts'
import { useActiveTextConversationSession } from '../session/activeTextConversationSession.ts'
import { keepSplit } from '../session/splitState.ts'
import { walkTree } from '../tree/searchTree.ts'

interface TitleRequest {
  conversationId: string
  chatSplitId: string
  /** The conversation so far. */
  messages: { role: string, text: string }[]
  modelInfo: ModelInfo
  /** The title to be replaced. One that the user has given meanwhile stays. */
  provisionalTitle?: string
}

const FIRST_TITLE_LENGTH = 60
const LONGEST_TITLE = 120
/** The beginning of a message says what it is about; the rest would only cost time and money. */
const LONGEST_EXCERPT = 4000
/** Some models repeat themselves without end. A slow computer needs minutes for an honest title. */
const TIMEOUT_MS = 5 * 60_000

/** Stands after the conversation, with which some models would go on, and not in the template, since users write their own. */
const OUTPUT = `# OUTPUT:
The conversation ends here. Name it, and do not go on with it.
${USE_TAGS}`

export const cleanTitle = (text: string): string => beginningOf(readTaggedLine(text.replace(/<(think\w*)>[\s\S]*?<\/\1>/g, '')), LONGEST_TITLE)

/** Fires when the conversation is deleted, or when its split goes. */
function endOf({ conversationId, chatSplitId }: Pick<TitleRequest, 'conversationId' | 'chatSplitId'>) {
  const end = new AbortController()
  const stops = [
    onDeleted('conversation', ids => ids.includes(conversationId) && end.abort()),
    useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).on(({ splitIds }) => (!splitIds || splitIds.includes(chatSplitId)) && end.abort()),
  ]
  return { signal: end.signal, forget: () => stops.forEach(stop => stop()) }
}

/** Answers whether the conversation has a name now, also one that the user has given meanwhile; nothing when the model could not be asked. */
async function writeTitle({ conversationId, chatSplitId, messages, modelInfo, provisionalTitle }: TitleRequest, abortSignal: AbortSignal) {
  logInfo(`Generating title for conversation using ${modelInfo.id}`)
  const excerpts = messages.filter(({ role, text }) => role !== 'system' && role !== 'tool' && text.trim()).map(({ text }) => text.slice(0, LONGEST_EXCERPT))
  const { streamOneOffMessage } = useOneOffMessageStreaming({ conversationId, chatSplitId })
  const content = `${await buildTitleGenerationPrompt(excerpts.join('\n\n'))}\n\n${OUTPUT}`
  await untilUnlocked(abortSignal)
  const limit = AbortSignal.timeout(TIMEOUT_MS)
  const signal = AbortSignal.any([abortSignal, limit])
  const answer = await streamOneOffMessage({ messages: [{ role: 'user', content }], modelInfo, abortSignal: signal, takesPart: true })
  if (abortSignal.aborted)
    return undefined
  if (answer.isErr) {
    logError('Failed to generate title', answer.error)
    return limit.aborted ? false : undefined
  }
  const title = cleanTitle(answer.value.message)
  const stored = await fetchConversationTextById(conversationId)
  if (!title || abortSignal.aborted)
    return false
  if (provisionalTitle !== undefined && stored.isOk && stored.value?.title !== provisionalTitle)
    return true
  const named = await updateConversationText(conversationId, { title })
  if (named.isErr)
    return false
  useConversationTextProjectsStore().updateConversationTextNodeTitle(conversationId, title)
  const { activeConversation } = useActiveTextConversationSession()
  if (activeConversation.id === conversationId)
    activeConversation.title = title
  return true
}

/** Asks a model for a title and gives it to the conversation. A failure leaves the title as it is. Answers as `writeTitle` does. */
export async function generateConversationTitle(request: TitleRequest): Promise<boolean | undefined> {
  const end = endOf(request)
  try {
    return await runJob(
      { name: t('conversation.naming'), isQuiet: true, leaving: 'stop', writesInto: [request.conversationId, request.chatSplitId] },
      ({ signal }) => writeTitle(request, AbortSignal.any([signal, end.signal])),
    )
  }
  catch (error) {
    logError('Failed to generate title', error)
    return undefined
  }
  finally {
    end.forget()
  }
}

const firstLineOf = (prompt: string) => prompt.trim().split('\n')[0]!

/** A new conversation is called by how it begins until a model has named it. */
export function provisionalTitleOf(prompt: string): string {
  const line = firstLineOf(prompt)
  const beginning = beginningOf(line, FIRST_TITLE_LENGTH)
  return beginning === line ? line : `${beginning.trimEnd()}…`
}

/** Whether a conversation is called by one of its prompts. */
function isProvisional(title: string, prompts: readonly string[]): boolean {
  // Earlier versions have cut titles at other lengths, or without "…".
  const cut = /^(.+)(?:…|\.{3})$/.exec(title)?.[1]
  return title === t('conversation.newConversation') || prompts
    .map(prompt => withoutStickyPrompt(prompt).trim())
    .some(prompt => title === beginningOf(firstLineOf(prompt), FIRST_TITLE_LENGTH) || (cut !== undefined && prompt.startsWith(cut)))
}

/** Conversations that a model has named, is just naming, or could not name in several tries. */
const named = new Set<string>()

export function promptsOf(root: MessageNode): string[] {
  return [...walkTree(toRaw(root))].filter(({ role }) => role === USER_ROLE).map(({ content }) => getMessageContentText(content))
}

export interface NamingRequest extends Omit<TitleRequest, 'provisionalTitle' | 'modelInfo'> {
  /** All that the conversation may be called by until it has a name. */
  prompts: string[]
  findModel: () => Promise<ModelInfo | undefined>
}

/** The model that is to name a conversation, with its title until then; nothing where it has a name. */
async function findNamer({ conversationId, prompts, findModel }: NamingRequest) {
  const stored = await fetchConversationTextById(conversationId)
  const provisionalTitle = stored.isOk ? stored.value?.title : undefined
  const modelInfo = provisionalTitle !== undefined && isProvisional(provisionalTitle, prompts) ? await findModel() : undefined
  return modelInfo && { modelInfo, provisionalTitle }
}

/** Names a conversation after a whole reply, unless it has a name. */
export async function nameUntitledConversation(request: NamingRequest): Promise<void> {
  const { conversationId, chatSplitId, prompts } = request
  if (named.has(conversationId))
    return
  named.add(conversationId)
  // Only so long: a split that is kept for minutes would not be read anew when it is opened again.
  const namer = await findNamer(request).finally(keepSplit(chatSplitId))
  const isNamed = namer && await generateConversationTitle({ ...request, ...namer })
  // Some models never give a title, and would be asked and paid after each reply.
  if (isNamed === undefined || (!isNamed && prompts.length < 3))
    named.delete(conversationId)
}
