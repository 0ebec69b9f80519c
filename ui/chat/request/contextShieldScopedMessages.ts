import type { AssistantModelMessage, ModelMessage, ToolModelMessage, UserModelMessage } from 'ai'
import type { MessagePart, ToolCallPart } from '#ui/data/schema/messageParts.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { ExtraContext } from './requestContext.ts'
import type { AttachmentPromptParts } from './requestSteps.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { additions, answerOf } from '#ui/core/room.ts'
import { adaptStoredMessageContent, getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { substituteEnvVars } from '#ui/data/environments/substituteEnvVars.ts'
import { openingOf } from '#ui/models/call/request/ownPrompts.ts'
import { repairToolCallIds } from '#ui/models/thinking/repairToolCallIds.ts'
import { numbersById } from '../citations/citedSources.ts'
import { isSameModel } from '../split/callSettings.ts'
import { toAssistantPartGroups, toToolResultOutput } from './assistantParts.ts'
import { makeKnowledgeStackChunksPayload, makeRTDSourcesPayload } from './contextPayloads.ts'
import { limitScopedMessageNodes, selectScopedNodes } from './scopedMessages.ts'
import { composeSystemPromptText } from './systemPromptText.ts'

interface LineageMessages
  extends
  Pick<
    ExtraContext,
    | 'promptContext'
    | 'crewContext'
    | 'personaContext'
    | 'personaFewShotPrompts'
    | 'combinedEnvVars'
    | 'attachmentsContext'
    | 'knowledgeStacksContext'
    | 'streamingNode'
    | 'responseBag'
  >
{
  lineageMessageNodes: readonly MessageNode[]
  /** System texts that the collectors gathered, and pictures that go before what was said. */
  messages?: ModelMessage[]
  contextMessageWindowCount?: number
  /** The latest prompt brings the pictures of the reply before it, so that a model that draws can change them. */
  showsDrawings?: boolean
  /** The model that is asked. Without one, or a reply that is being written, all earlier replies are told as they were. */
  splitLanguageModelInfoMetadata?: Pick<NonNullable<ExtraContext['splitLanguageModelInfoMetadata']>, 'modelInfo'>
  signal?: AbortSignal
}

const filesOf = ({ attachments }: MessageNode): AttachmentReference[] => attachments?.filter(({ isSelected }) => isSelected !== false) ?? []

/** The reply to a prompt. One that is written now has no place among the messages yet, and where one was deleted another prompt may follow. */
function replyTo(index: number, scoped: readonly MessageNode[], streamingNode: MessageNode | undefined): MessageNode | undefined {
  const next = scoped[index + 1] ?? streamingNode
  return next?.role === USER_ROLE ? undefined : next
}

/** The stored searches whose results stand with a prompt. */
interface PromptSearches { rtdId?: string, knowledgeStackChunksId?: string }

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

async function userMessage(
  node: MessageNode,
  { attachments, drawings }: { attachments: AttachmentReference[], drawings: AttachmentReference[] },
  reply: MessageNode | undefined,
  { rtdId, knowledgeStackChunksId }: PromptSearches,
  { combinedEnvVars = [], attachmentsContext, streamingNode, signal, onlyScrubbed, numbers, together }: LineageMessages & {
    onlyScrubbed?: boolean
    numbers: ReturnType<typeof numbersById>
    together: AttachmentReference[]
  },
): Promise<UserModelMessage | undefined> {
  const attachmentsPath = attachmentsContext?.attachmentsPath
  const readFiles = (files: AttachmentReference[], onlyPictures: boolean) =>
    files.length > 0 && attachmentsPath ? answerOf('buildAttachmentPromptParts')?.(files, attachmentsPath, signal, { onlyPictures, together }) : undefined
  const [attached, drawn, ...texts] = await Promise.all([
    // In dynamic mode the model reads all but pictures by tools.
    readFiles(attachments, attachmentsContext?.mode === 'dynamic'),
    readFiles(drawings, true),
    makeRTDSourcesPayload(rtdId, { isAnswered: reply !== undefined && reply.id !== streamingNode?.id, numbers }),
    makeKnowledgeStackChunksPayload(knowledgeStackChunksId, onlyScrubbed),
    ...additions('userMessageTexts').map(textOf => textOf(node, signal, reply)),
  ])
  const prompt = substituteEnvVars(getMessageContentText(node.content), combinedEnvVars)
  const called = nameCalled(prompt, attached, drawn?.imageParts?.length)
  const parts = [...texts, attached?.filePart, attached?.webpagePart, attached?.youTubeLinkPart, called, prompt]
  const text = parts.filter(part => part?.trim()).join('\n\n')
  const images = [...drawn?.imageParts ?? [], ...attached?.imageParts ?? []]
  if (images.length > 0)
    return { role: USER_ROLE, content: [...images, { type: 'text', text }] }
  return text ? { role: USER_ROLE, content: text } : undefined
}

/** Tells which of several pictures is which, where the prompt calls them by their names. Pasted ones are all called "image.png". Drawings of the reply before may come first. */
function nameCalled(prompt: string, { imageParts = [], pictureNames = [] }: AttachmentPromptParts = {}, countBefore = 0): string {
  const isCalled = (name: string) => name !== 'image.png' && prompt.toLowerCase().includes(name.replace(/\.\w+$/, '').toLowerCase())
  // One that could not be read is missing among the parts.
  const names = imageParts.length > 1 && imageParts.length === pictureNames.length ? pictureNames : []
  return names.flatMap((name, index) => isCalled(name) ? `[Attached picture ${countBefore + index + 1} is ${name}]` : []).join('\n')
}

/** Vendors refuse blank texts. */
const isAccepted = (part: MessagePart) => part.type !== 'text' || part.text.trim() !== ''

/** The result of a call that was cut off. Without a result the model would repeat the call, and vendors refuse it. */
const UNKNOWN_RESULT = { type: 'error-text', value: 'The result is not known. The call may have taken effect.' }

/** A vendor's own search also gives the text of each page encrypted. As a part of a tool's result no model can read that, but it is paid for. */
function withoutEncryptedPages(output: unknown): unknown {
  return JSON.parse(JSON.stringify(output, (key, value: unknown) => key === 'encryptedContent' ? undefined : value))
}

/** The names that all vendors take. Some services call their own search otherwise, and small models invent tools. */
const TOOL_NAME = /^[\w-]{1,64}$/

function withPlainName(part: MessagePart): MessagePart {
  if (part.type !== 'tool-call' || TOOL_NAME.test(part.toolName))
    return part
  return { ...part, toolName: part.toolName.replace(/[^\w-]/g, '_').slice(0, 64) || 'tool', providerOptions: undefined }
}

/** A reply in a form that all models take. Thoughts and seals are for the model that wrote them, and some vendors take only short ids. */
function asToldToOthers(parts: MessagePart[], nextCallId: () => string): MessagePart[] {
  return parts.map(part => ({ ...part, ...part.type === 'tool-call' && { toolCallId: nextCallId() }, providerOptions: undefined }))
}

/** `nextCallId` is missing where the model gets the reply as it was. */
function assistantMessages(node: MessageNode, nextCallId?: () => string): ModelMessage[] {
  const stored = adaptStoredMessageContent(node.content).filter(isAccepted).map(withPlainName)
  const repaired = repairToolCallIds({ toolCalls: [], toolResults: [], messageParts: stored }).messageParts
  const messageParts = nextCallId ? asToldToOthers(repaired, nextCallId) : repaired
  const calls = new Map(messageParts.filter((part): part is ToolCallPart => part.type === 'tool-call').map(part => [part.toolCallId, part]))
  // Reasoning is worth sending only where its vendor gave something to recognise it by.
  const includeReasoning = messageParts.some(part => part.type === 'reasoning' && part.providerOptions)
  return toAssistantPartGroups(messageParts, { includeReasoning }).flatMap(({ assistantParts }) => {
    const reply: AssistantModelMessage = { role: ASSISTANT_ROLE, content: assistantParts }
    const call = assistantParts.at(-1)
    if (call?.type !== 'tool-call')
      return [reply]
    const { output = UNKNOWN_RESULT, providerExecuted } = calls.get(call.toolCallId)!
    const result: ToolModelMessage = {
      role: 'tool',
      content: [{
        type: 'tool-result',
        toolCallId: call.toolCallId,
        toolName: call.toolName,
        output: toToolResultOutput(providerExecuted ? withoutEncryptedPages(output) : output),
      }],
    }
    return [reply, result]
  })
}

/** Tells who wrote a reply when another persona, or none, is asked now. */
function withWriter(messages: ModelMessage[], node: MessageNode, streamingNode: MessageNode | undefined): ModelMessage[] {
  const writer = node.extras?.personaContext
  const isOther = streamingNode && writer?.name && writer.id !== streamingNode.extras?.personaContext?.id
  return isOther && messages.length > 0 ? [{ role: USER_ROLE, content: openingOf(writer.name) }, ...messages] : messages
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
