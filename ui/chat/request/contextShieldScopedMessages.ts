import type { ModelMessage } from 'ai'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { ExtraContext, ReplyContext } from './requestContext.ts'
import type { PromptSearches } from './userMessage.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { answerOf } from '#ui/core/room.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { substituteEnvVars } from '#ui/data/environments/substituteEnvVars.ts'
import { numbersById } from '../citations/citedSources.ts'
import { isSameModel } from '../split/callSettings.ts'
import { assistantMessages, withWriter } from './assistantMessages.ts'
import { limitScopedMessageNodes, selectScopedNodes } from './scopedMessages.ts'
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
  /** The latest prompt brings the pictures of the reply before it, so that a model that draws can change them. */
  showsDrawings?: boolean
  /** The model that is asked. Without one, or a reply that is being written, all earlier replies are told as they were. */
  splitLanguageModelInfoMetadata?: Pick<ReplyContext['splitLanguageModelInfoMetadata'], 'modelInfo'>
  signal?: AbortSignal
}

const filesOf = ({ attachments }: MessageNode): AttachmentReference[] => attachments?.filter(({ isSelected }) => isSelected !== false) ?? []

/** The reply to a prompt. One that is written now has no place among the messages yet, and where one was deleted another prompt may follow. */
function replyTo(index: number, scoped: readonly MessageNode[], streamingNode: MessageNode | undefined): MessageNode | undefined {
  const next = scoped[index + 1] ?? streamingNode
  return next?.role === USER_ROLE ? undefined : next
}

/** Which search results stand with which prompt. The prompts of a crew's members rest on one search: it stands at the first of them. */
function shareOutSearches(scoped: readonly MessageNode[], streamingNode: MessageNode | undefined): Map<MessageNode, PromptSearches> {
  const told = new Set<string>()
  const once = (id: string | null | undefined) => id && !told.has(id) && told.add(id) ? id : undefined
  const searches = new Map<MessageNode, PromptSearches>()
  for (const [index, node] of scoped.entries()) {
    if (node.role === ASSISTANT_ROLE)
      continue
    const reply = replyTo(index, scoped, streamingNode)
    searches.set(node, {
      // The reply's own search: another reply may have searched anew since.
      rtdId: once(reply?.rtdId ?? node.rtdId),
      knowledgeStackChunksId: once(node.knowledgeStackChunksId ?? reply?.knowledgeStackChunksId),
    })
  }
  return searches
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

  // Earlier search results may hold personal data that no model is to get now.
  const chosenStacks = request.knowledgeStacksContext?.knowledgeStacksInfo
  const onlyScrubbed = chosenStacks ? (await answerOf('findStackSettings')?.(chosenStacks))?.enablePiiScrubbing : false
  // The reply that is written now has no place among the messages yet.
  const numbers = numbersById([...lineageMessageNodes, { extras: request.responseBag }])
  const latest = scoped.findLastIndex(({ role }) => role === USER_ROLE)
  /** A crew's prompt to a member repeats the files of the question, which is mostly sent too. */
  function filesFor(node: MessageNode, index: number) {
    const others = node.extras?.hiddenFromCrewContext ? scoped.filter(other => other !== node && other.role === USER_ROLE).flatMap(filesOf) : []
    const before = scoped[index - 1]
    return {
      attachments: filesOf(node).filter(({ id }) => !others.some(other => other.id === id)),
      drawings: request.showsDrawings && index === latest && before?.role === ASSISTANT_ROLE ? filesOf(before) : [],
    }
  }
  const together = scoped.flatMap((node, index) => node.role === ASSISTANT_ROLE ? [] : Object.values(filesFor(node, index)).flat())
  const searches = shareOutSearches(scoped, streamingNode)
  const asked = request.splitLanguageModelInfoMetadata?.modelInfo ?? streamingNode?.modelInfo
  let callCount = 0
  const nextCallId = () => `call${String(callCount++).padStart(5, '0')}`
  const conversation = await Promise.all(scoped.map(async (node, index): Promise<ModelMessage[]> => {
    // No wait comes before this line, so the calls are counted in the order of the conversation.
    if (node.role === ASSISTANT_ROLE)
      return withWriter(assistantMessages(node, !asked || isSameModel(node.modelInfo, asked) ? undefined : nextCallId), node, streamingNode)
    const reply = replyTo(index, scoped, streamingNode)
    const message = await userMessage(node, filesFor(node, index), reply, searches.get(node)!, { ...request, onlyScrubbed, numbers, together })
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
