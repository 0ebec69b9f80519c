/*
 * Lets a persona read a conversation as an observer and write an analysis of it. Each split is
 * reduced to the spoken messages of its newest branch and shortened to its share of the tokens.
 * Then a model is chosen, and the talk goes to it as a single question. Question and answer live
 * in nodes that are not stored; what the lookup steps find is noted on the answer node and read
 * from there at the end. A short failure may be tried once more, and any failure of the call
 * deletes the live context results fetched for it.
 */
import type { ModelMessage } from 'ai'
import type { ReplyContext, ResponseBag } from '#ui/chat/request/requestContext.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { NewShadowPersonaOutput } from '#ui/data/personas/shadowPersonas.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { ShadowPersonaConfig } from '#ui/data/schema/personaRecords.ts'
import type { PersonaRow, ShadowPersonaRow } from '#ui/data/schema/schema.ts'
import type { StreamingMessageUpdate } from '#ui/models/call/reply/streamingMessageUpdate.ts'
import type { SplitTalk } from './shadowContext.ts'
import { promiseTimeout } from '@vueuse/core'
import { contextShieldScopedMessages } from '#ui/chat/request/contextShieldScopedMessages.ts'
import { applyPersonaSendSettings, dynamicSelectionOf, filesOfPersona } from '#ui/chat/send/personas/personaSettings.ts'
import { toolCallRecords } from '#ui/chat/send/replyWriter.ts'
import { findChosenModel, firstChosen } from '#ui/chat/split/findChosenModel.ts'
import { modelForTask } from '#ui/chat/split/modelForTask.ts'
import { buildMessageTree } from '#ui/chat/tree/buildMessageTree.ts'
import { findNode, lineageOf } from '#ui/chat/tree/searchTree.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { answerOf } from '#ui/core/room.ts'
import { findConversationTextChatSplitWithMessagesById } from '#ui/data/conversations/chatSplits.ts'
import { flattenMessageContentToText, getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { withoutEnvReferences } from '#ui/data/environments/withoutEnvReferences.ts'
import { hasDynamicSelection } from '#ui/data/projects/dynamicSelection.ts'
import { deleteLiveContextResults } from '#ui/data/tools/liveContexts.ts'
import { fullWorkspaceAttachmentsPath } from '#ui/data/workspaces/workspacePaths.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { resolveEffectiveKnowledgeStacksInfo } from '#ui/knowledge/retrieval/querySettings.ts'
import { endReasonOf, textOfEndReason } from '#ui/models/call/reply/replyEnd.ts'
import { isTransientModelError } from '#ui/models/oneShot/modelErrorMessages.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { endMcpSession } from '#ui/tools/servers/mcpCalls.ts'
import { findPersonaInForce } from '../library/personaInForce.ts'
import { streamUnstoredReply } from '../unstoredReply.ts'
import { distanceOf } from './distanceOf.ts'
import { buildContextText } from './shadowContext.ts'
import { shortenTalk } from './shortenTalk.ts'

/**
 * Sent as a system message of its own; the persona's system prompt reaches the request separately,
 * through `contextOf`.
 */
const OBSERVER_INSTRUCTIONS = 'You follow the conversation below from outside and take no part in it. Do not continue it and do not answer its questions: write your analysis for the person who leads it.'
const DEFAULT_MESSAGES = 10
/**
 * For all splits together, not for each: see the division in `runShadowPersona`.
 */
const DEFAULT_TOKENS = 2000
const RETRY_DELAY_MS = 1000
/** After a longer call there is no second attempt, since each is paid for. */
const LONGEST_REPEATED_MS = 10_000

export interface ShadowRunRequest {
  shadowPersona: ShadowPersonaRow
  conversationId: string
  splitIds: readonly string[]
  signal: AbortSignal
  /** Called as soon as it is known which model reads the conversation. */
  onModel: (modelInfo: ModelInfo) => void
  /**
   * Gets the text of the answer as it grows. An empty text means that a second attempt starts and
   * the former text is void.
   */
  onText: (text: string) => void
}

function nameOf(info: ModelInfo | null | undefined) {
  return (info && useLanguageModelsRegistryStore().findModelAndProvider({ modelId: info.id, providerId: info.providerId }).model?.name) ?? 'Unknown Model'
}

const isPromptToMember = (node: MessageNode | undefined) => node?.extras?.hiddenFromCrewContext === true

/**
 * `lastReply` is missing when no assistant has answered on the branch yet.
 */
interface WatchedTalk extends SplitTalk { splitId: string, lastReply?: MessageNode }

/** What was said last on the newest branch, whichever branch is on the screen. */
async function readSplit(splitId: string, { contextMessagesPerSplit = DEFAULT_MESSAGES }: ShadowPersonaConfig, tokens: number): Promise<WatchedTalk[]> {
  // A failed reading throws and ends the run, while a split that no longer exists is merely left
  // out.
  const split = (await findConversationTextChatSplitWithMessagesById(splitId)).unwrap()
  if (!split)
    return []
  const root = useMessageTree(splitId).getSystemMessageNode(split)
  buildMessageTree(split.messages, root)
  // Whoever goes on from an older reply has rejected the newer ones beside it.
  const newest = split.messages.findLast(({ id }) => findNode(id, root))
  // Without messages the lineage starts from the root alone, so `lineage.at(-1)` exists in either
  // case. The loop below then follows the last child down to the end of the branch.
  const lineage = lineageOf(newest?.id ?? root.id, root)
  // A prompt and its reply may have been written at the same time.
  for (let next = lineage.at(-1)!.children.at(-1); next; next = next.children.at(-1))
    lineage.push(next)
  // What a crew tells its members is not said by the user. What was looked up for a reply is not said either, and would leave no room for the rest.
  const spokenNodes = lineage.flatMap((node, index) => isPromptToMember(node)
    ? []
    : {
        ...node,
        rtdId: null,
        knowledgeStackChunksId: null,
        liveContextResultsIds: null,
        // Members of an independent crew are isolated from each other, and not from an observer.
        ...isPromptToMember(lineage[index - 1]) && !node.extras?.personaContext?.isolateResponse && { visibility: null },
      })
  // A crew may answer more often than `contextMessagesPerSplit`.
  const sinceQuestion = spokenNodes.length - spokenNodes.findLastIndex(({ role }) => role === USER_ROLE)
  // The window reaches back at least to the last question. With 14 spoken nodes and that question
  // at index 1, `sinceQuestion` is 14 - 1 = 13, so 13 messages are taken instead of the default
  // 10. Without any question the index is -1, and the window covers everything.
  const { messages } = await contextShieldScopedMessages({
    lineageMessageNodes: spokenNodes,
    combinedEnvVars: useEnvironmentsStore().getCombinedEnvVars(),
    contextMessageWindowCount: Math.max(contextMessagesPerSplit, sinceQuestion),
  })
  const texts = messages.map(({ role, content }) =>
    ({ role, content: (typeof content === 'string' ? content : flattenMessageContentToText(content as never)).trim() }) as ModelMessage & { content: string },
  )
  // Messages without text, such as those that hold nothing but tool calls, would only take up
  // room.
  const spoken = texts.filter(({ content }) => content)
  const { messages: fitting, isShortened } = shortenTalk(spoken, tokens)
  // Searched in the untouched lineage, since the copies in `spokenNodes` have lost their lookup
  // ids. A message that was merely sent in the assistant's role does not count as a reply.
  const lastReply = lineage.findLast(({ role, extras }) => role === ASSISTANT_ROLE && !extras?.sentAsAssistant)
  // The model that really answered last comes before the one chosen for the split.
  const modelInfo = lastReply?.modelInfo ?? split.modelInfo
  return [{ splitId, lastReply, messages: fitting.map(({ role, content }) => ({ role, text: content })), isShortened, modelInfo, modelName: nameOf(modelInfo) }]
}

/** The persona's own, else one that has answered: that may be a persona's, and not the split's. It gets what was said in all splits, so one close by comes first. */
async function findModel({ partialModelInfo }: PersonaRow, splits: readonly WatchedTalk[]): Promise<ModelInfo> {
  const chosen = firstChosen(partialModelInfo)
  if (chosen)
    return (await findChosenModel(chosen)).unwrap().modelInfo
  // Distances of 2, 0 and 3 pick the second split; among equals the first one given wins, as the
  // sort is stable. The list is not empty here: `runShadowPersona` has made sure that something
  // was said.
  const { splitId, lastReply } = splits.toSorted((one, other) => distanceOf(one.lastReply?.modelInfo) - distanceOf(other.lastReply?.modelInfo))[0]!
  return (await modelForTask(splitId, undefined, lastReply)).unwrap()
}

/**
 * Gathers what a reply of this persona needs: its files, knowledge stacks, search and tools.
 * `streamingNode` has to be the very node that is read after the call, because findings are noted
 * on it.
 */
async function contextOf(persona: PersonaRow, modelInfo: ModelInfo, streamingNode: MessageNode): Promise<ReplyContext> {
  const workspaces = useWorkspacesStore()
  // `activeWorkspace` is read right below and needs the loaded list.
  await workspaces.ensureLoaded()
  const attachmentsPath = fullWorkspaceAttachmentsPath(workspaces.activeWorkspace!.slug)
  const attachments = filesOfPersona(persona)
  const { model, provider } = useLanguageModelsRegistryStore().findModelAndProvider({ modelId: modelInfo.id, providerId: modelInfo.providerId })
  const stacks = persona.partialKnowledgeStacksInfo
  // A whole conversation is no query: one is written from it.
  const partialKnowledgeStacksInfo = stacks?.knowledgeStackIds.length
    ? { ...await resolveEffectiveKnowledgeStacksInfo(stacks), querySettingsMode: 'custom' as const, synthesizePrompt: true }
    : null
  // The persona is passed as a copy with the adapted knowledge stacks, so the row in the store
  // stays as it is.
  return applyPersonaSendSettings<ReplyContext>({ ...persona, partialKnowledgeStacksInfo }, {
    streamingNode,
    combinedEnvVars: useEnvironmentsStore().getCombinedEnvVars(),
    promptContext: { existingSystemPromptText: persona.systemPrompt.text },
    projectContext: attachments.length > 0 ? { projectAttachments: attachments, attachmentsPath } : undefined,
    attachmentsContext: { attachmentsPath, mode: hasDynamicSelection(dynamicSelectionOf(persona)) ? 'dynamic' : 'push' },
    rtdContext: { modelInfo, jinaApiKey: persona.partialRTDInfo?.isEnabled ? await answerOf('findSearchApiKey')?.() : undefined },
    knowledgeStacksContext: { modelInfo },
    splitLanguageModelInfoMetadata: { languageModel: model ?? null, modelInfo, descriptiveProviderId: provider?.metadata.providerId },
  })
}

/** Lets the persona read what the splits said and answers its analysis, which is not stored yet. */
export async function runShadowPersona(
  { shadowPersona, conversationId, splitIds, signal, onModel, onText }: ShadowRunRequest,
): Promise<NewShadowPersonaOutput> {
  const startedAt = performance.now()
  const { config } = shadowPersona
  const persona = await findPersonaInForce(shadowPersona.personaId)
  if (!persona)
    throw new Error(t('shadowPersonas.personaGone'))
  // A limit of 6000 over three splits leaves 2000 for each. A limit of 0 or none falls back to the
  // default, and `Math.max` keeps an empty list from dividing by zero.
  const tokens = Math.floor((config.maxTotalContext || DEFAULT_TOKENS) / Math.max(splitIds.length, 1))
  const splits = (await Promise.all(splitIds.map(id => readSplit(id, config, tokens)))).flat()
  // System messages alone are nothing to analyse. This also stops the run when all splits are
  // gone, before a model is looked for.
  if (!splits.some(({ messages }) => messages.some(({ role }) => role !== 'system')))
    throw new Error(t('shadowPersonas.nothingSaid'))
  const modelInfo = await findModel(persona, splits)
  onModel(modelInfo)

  // Question and answer are not stored: what the steps find for them must not change the watched conversation.
  const node = (role: string, text: string): MessageNode => ({
    ...useMessageTree(generateId()).getSystemMessageNode({ modelInfo }),
    id: generateId(),
    role,
    content: [{ type: 'text', text }],
  })
  const question = node(USER_ROLE, withoutEnvReferences(buildContextText(config.synthesisMode, splits)))
  // Starts empty and is shared by both attempts. Its lookup ids are read from it once the call is
  // over.
  const answer = node(ASSISTANT_ROLE, '')
  const context = await contextOf(persona, modelInfo, answer)
  async function ask(): Promise<{ last?: StreamingMessageUpdate, found: ResponseBag }> {
    // Fresh for each attempt, so the tool records in the result come from the attempt that
    // counted.
    const found: ResponseBag = {}
    // The tool session ends whether the stream succeeds or fails. Nobody waits for that, so it
    // does not delay the answer.
    const last = await streamUnstoredReply({
      lineage: [question],
      messages: [{ role: 'system', content: OBSERVER_INSTRUCTIONS }],
      context,
      modelInfo,
      found,
      source: { conversationId, chatSplitId: splitIds[0]! },
      signal,
      onGenerate: ({ parts }) => onText(getMessageContentText(parts)),
    }).finally(() => void endMcpSession(found.tools?.sessionId))
    // A stream may also end quietly when it is stopped; throwing here keeps half an answer from
    // being returned as a finished one.
    signal.throwIfAborted()
    return { last, found }
  }
  // Reads the ids when it is called, not when it is defined, so it covers those noted during the
  // call.
  const forgetFetched = () => deleteLiveContextResults(answer.liveContextResultsIds ?? [])
  try {
    // Measures the call alone, unlike `startedAt`, which covers the whole run. A passing error
    // after 3 seconds is tried again, one after 12 seconds is not.
    const askedAt = performance.now()
    let { last, found } = await ask()
    // Not after a tool call, whose effect would be repeated.
    if (performance.now() - askedAt < LONGEST_REPEATED_MS && isTransientModelError(last?.error) && !last?.parts.some(({ type }) => type === 'tool-call')) {
      onText('')
      // The second attempt looks things up anew, so the results of the first would be left without
      // an owner.
      await forgetFetched()
      await promiseTimeout(RETRY_DELAY_MS);
      // Assigns to the existing variables, which needs the parentheses. The semicolon on the line
      // before is needed, too: without it, this would be read as a call of what `promiseTimeout`
      // returns.
      ({ last, found } = await ask())
    }
    // `last` is undefined if the stream gave no update; the defaults then lead to the error for an
    // empty answer.
    const { parts = [], error, usage, timing } = last ?? {}
    const endReason = last && endReasonOf(last, parts)
    const content = getMessageContentText(parts)
    // An error counts even if some text has arrived, and text of nothing but spaces counts as
    // none. Without an error of its own, the end reason supplies the message.
    if (error || !content.trim())
      throw error ?? new Error(textOfEndReason(endReason ?? 'empty'))
    return {
      conversationId,
      shadowPersonaId: shadowPersona.id,
      content,
      modelInfo,
      toolCalls: toolCallRecords(parts, found.tools?.featuresUsed),
      completionTokensUsage: usage,
      responseMetricsInfo: {
        current: {
          promptTokens: usage?.promptTokens,
          completionTokens: usage?.completionTokens,
          timeToFirstResponseInSec: timing?.timeToFirstResponseInSec,
          tokensPerSec: timing?.tokensPerSec,
        },
      },
      processingTimeMs: Math.round(performance.now() - startedAt),
      tokenCount: usage?.completionTokens,
      rtdId: answer.rtdId,
      knowledgeStackChunksId: answer.knowledgeStackChunksId,
      liveContextResultsIds: answer.liveContextResultsIds,
      extras: { isShortened: splits.some(({ isShortened }) => isShortened), endReason },
    }
  }
  catch (error) {
    // Also reached when the run is stopped. As no analysis is returned then, nothing would refer
    // to the fetched results any more.
    await forgetFetched()
    throw error
  }
}
