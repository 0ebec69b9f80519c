import type { ModelMessage } from 'ai'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { ExtraContext, ReplyContext } from './requestContext.ts'
import type { PromptSearches } from './userMessage.ts'
import { useMemoize } from '@vueuse/core'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { substituteEnvVars } from '#ui/data/environments/substituteEnvVars.ts'
import { numbersById } from '../citations/citedSources.ts'
import { isSameModel } from '../split/callSettings.ts'
import { isScrubbingWanted } from '../split/knowledgeStacksInfo.ts'
import { assistantMessages, withWriter } from './assistantMessages.ts'
import { isOfOther, limitScopedMessageNodes, selectScopedNodes } from './scopedMessages.ts'
import { composeSystemPromptText } from './systemPromptText.ts'
import { userMessage } from './userMessage.ts'

interface LineageMessages
  extends
  Pick<ExtraContext, 'promptContext' | 'crewContext' | 'personaContext' | 'personaFewShotPrompts' | 'knowledgeStacksContext'>,
  Partial<Pick<ReplyContext, 'combinedEnvVars' | 'attachmentsContext' | 'streamingNode' | 'responseBag'>>
{
  lineageMessageNodes: readonly MessageNode[]
  /** System texts that the collectors gathered, and pictures that go before what was said. */
  messages?: ModelMessage[]
  contextMessageWindowCount?: number
  /** The last drawings go along with the prompt after them if no words stand beside them, and with "latest" also if that prompt is the latest. */
  shownDrawings?: 'wordless' | 'latest'
  /** The model that is asked. Without one, or a reply that is being written, all earlier replies are told as they were. */
  splitLanguageModelInfoMetadata?: Pick<ReplyContext['splitLanguageModelInfoMetadata'], 'modelInfo'>
  signal?: AbortSignal
}

const filesOf = ({ attachments }: MessageNode): AttachmentReference[] => attachments?.filter(({ isSelected }) => isSelected !== false) ?? []

/**
 * The reply to each prompt: in a crew that of the asked member, before those of others.
 * One that is written now has no place among the messages yet, and where one was deleted another prompt may follow.
 */
function findReplies(scoped: readonly MessageNode[], request: LineageMessages): Map<MessageNode, MessageNode | undefined> {
  const replies = new Map<MessageNode, MessageNode | undefined>()
  let reply = request.streamingNode
  for (const node of scoped.toReversed()) {
    if (node.role === USER_ROLE) {
      replies.set(node, reply)
      reply = undefined
    }
    else if (!reply || isOfOther(reply, request) || !isOfOther(node, request)) {
      reply = node
    }
  }
  return replies
}

/** Which search results stand with which prompt. The prompts of a crew's members rest on one search: it stands at the first of them. */
function shareOutSearches(scoped: readonly MessageNode[], replies: ReturnType<typeof findReplies>, request: LineageMessages): Map<MessageNode, PromptSearches> {
  const told = new Set<string>()
  const once = (id: string | null | undefined) => id && !told.has(id) && told.add(id) ? id : undefined
  const searches = new Map<MessageNode, PromptSearches>()
  for (const node of scoped) {
    if (node.role === ASSISTANT_ROLE)
      continue
    const reply = replies.get(node)
    // The reply's own search: another reply may have searched anew since. A crew's members share the latest one, unless they do not hear each other.
    const ownSearch = reply && !isOfOther(reply, request) ? reply.rtdId : undefined
    const sharedSearch = request.crewContext?.contextMode === 'independent' ? undefined : node.rtdId
    searches.set(node, {
      rtdId: once(ownSearch ?? sharedSearch),
      knowledgeStackChunksId: once(node.knowledgeStackChunksId ?? reply?.knowledgeStackChunksId),
    })
  }
  return searches
}

/** The reply whose pictures are shown again. Pictures beside words may be what these rest on: only a model that draws gets them, to change its own. */
function findDrawing(scoped: readonly MessageNode[], { shownDrawings }: LineageMessages): MessageNode | undefined {
  const earlier = scoped.slice(0, scoped.findLastIndex(({ role }) => role === USER_ROLE))
  const last = earlier.findLast(({ role, attachments }) => role === ASSISTANT_ROLE && attachments?.length)
  const isShown = shownDrawings && (!getMessageContentText(last?.content).trim() || (shownDrawings === 'latest' && last === earlier.at(-1)))
  return isShown ? last : undefined
}

function fewShotMessages({ personaFewShotPrompts = [], combinedEnvVars = [] }: LineageMessages): ModelMessage[] {
  return personaFewShotPrompts.map(({ type, text }) => ({
    role: type === ASSISTANT_ROLE ? ASSISTANT_ROLE : USER_ROLE,
    content: substituteEnvVars(text, combinedEnvVars),
  }))
}

/** Turns a lineage into what the model is sent: one system message at most, then the conversation from the last context shield on. */
export async function contextShieldScopedMessages(request: LineageMessages) {
  const {
    lineageMessageNodes,
    promptContext,
    combinedEnvVars = [],
    messages = [],
    personaContext,
    personaFewShotPrompts,
    contextMessageWindowCount,
    streamingNode,
  } = request
  const { nodes, leastCount, inflectionNode } = selectScopedNodes(request)
  const scopedMessageNodes = limitScopedMessageNodes(nodes.toReversed(), contextMessageWindowCount && Math.max(contextMessageWindowCount, leastCount))
  // Examples that stand in the conversation are sent as a part of it, until a shield or the limit has cut some off.
  const isOwnExample = ({ extras }: MessageNode) => extras?.isFewShotPrompt === true && (extras.fewShotPersonaId ?? personaContext?.id) === personaContext?.id
  const shownExamples = scopedMessageNodes.filter(isOwnExample)
  const areExamplesShown = shownExamples.length > 0 && shownExamples.length === lineageMessageNodes.filter(isOwnExample).length
  const scoped = scopedMessageNodes.filter(node => areExamplesShown || !personaFewShotPrompts?.length || !shownExamples.includes(node)).reverse()

  const root = lineageMessageNodes.find(({ role }) => role === 'system')
  const systemText = await composeSystemPromptText({
    inflectionNode,
    extraSystemPrompt: promptContext?.systemPrompt,
    existingSystemPromptText: promptContext?.existingSystemPromptText ?? getMessageContentText(root?.content),
  })
  const collected = messages.filter(({ role }) => role === 'system').map(({ content }) => content as string)
  const system = [substituteEnvVars(systemText, combinedEnvVars), ...collected].map(text => text.trim()).filter(Boolean).join('\n\n')

  const chosenStacks = request.knowledgeStacksContext?.knowledgeStacksInfo
  /** Earlier search results may hold personal data that no model is to get now, also if their stacks are not chosen any more. */
  const mustBeScrubbed = useMemoize((stackIds: string[]) =>
    isScrubbingWanted([{ ...chosenStacks, knowledgeStackIds: [...chosenStacks?.knowledgeStackIds ?? [], ...stackIds] }]),
  )
  // The reply that is written now has no place among the messages yet.
  const numbers = numbersById([...lineageMessageNodes, { extras: request.responseBag }])
  const drawing = findDrawing(scoped, request)
  const afterDrawing = drawing && scoped.slice(scoped.indexOf(drawing)).find(({ role }) => role === USER_ROLE)
  /** A crew's prompt to a member repeats the files of the question, which is mostly sent too. */
  function filesFor(node: MessageNode) {
    const others = node.extras?.hiddenFromCrewContext ? scoped.filter(other => other !== node && other.role === USER_ROLE).flatMap(filesOf) : []
    return {
      attachments: filesOf(node).filter(({ id }) => !others.some(other => other.id === id)),
      drawings: drawing && node === afterDrawing ? filesOf(drawing) : [],
    }
  }
  const together = scoped.flatMap(node => node.role === ASSISTANT_ROLE ? [] : Object.values(filesFor(node)).flat())
  const replies = findReplies(scoped, request)
  const searches = shareOutSearches(scoped, replies, request)
  const asked = request.splitLanguageModelInfoMetadata?.modelInfo ?? streamingNode?.modelInfo
  // Members of a crew may have the same model, and still keep their thoughts to themselves.
  const isFromOutside = (node: MessageNode) => isOfOther(node, request) || (asked && !isSameModel(node.modelInfo, asked))
  let callCount = 0
  const nextCallId = () => `call${String(callCount++).padStart(5, '0')}`
  const conversation = await Promise.all(scoped.map(async (node): Promise<ModelMessage[]> => {
    // No wait comes before this line, so the calls are counted in the order of the conversation.
    if (node.role === ASSISTANT_ROLE)
      return withWriter(assistantMessages(node, isFromOutside(node) ? nextCallId : undefined), node, streamingNode)
    const message = await userMessage(node, filesFor(node), replies.get(node), searches.get(node)!, { ...request, mustBeScrubbed, numbers, together })
    return message ? [message] : []
  }))
  return {
    messages: [
      ...system ? [{ role: 'system', content: system } satisfies ModelMessage] : [],
      ...areExamplesShown ? [] : fewShotMessages(request),
      ...messages.filter(({ role }) => role === USER_ROLE),
      ...conversation.flat(),
    ],
    scopedMessageNodes: scoped,
    inflectionNode,
  }
}
