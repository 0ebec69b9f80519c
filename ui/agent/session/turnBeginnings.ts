import type { ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import type { ACPSessionInfo, SendPromptAnswer, SendPromptRequest } from '#shared/channels/agents.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { AgentModePrompt, AgentModeSetup, AgentModeStartStage } from './agentModeMembers.ts'
import type { PromptPersona } from './promptContent.ts'
import type { SplitMessages } from './splitMessages.ts'
import type { SplitSession } from './splitSession.ts'
import type { SplitSetup } from './splitSetup.ts'
import type { AgentModeMessageData } from './turnEvents.ts'
import { createOrder } from '#shared/createOrder.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { restoreIfArchived } from '#ui/chat/conversationActions/restoreIfArchived.ts'
import { provisionalTitleOf } from '#ui/chat/send/conversationTitle.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { placeOfSplit } from '#ui/chat/split/placeOfSplit.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { parseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { AgentRequestError, requestAgents } from '../agents/requestAgents.ts'
import { readablePrompt } from '../composer/promptDocument.ts'
import { prepareWorkspace } from '../git/prepareWorkspace.ts'
import { filesOfPrompts, tellEarlier } from './earlierMessages.ts'
import { modelOfSession } from './modelOfSession.ts'
import { buildPromptRequest, findPromptPersona, hasHeardOfSkills } from './promptContent.ts'
import { dataOfReply } from './storedTurn.ts'
import { createTurnWriter } from './turnWriter.ts'
import { followUnaskedTurn } from './unaskedTurn.ts'

export interface TurnRequest extends AgentModePrompt {
  /** The prompt that gets another reply: no new one is written. */
  answeredId?: string
}

/** Where the agent worked, as the prompt and its reply remember it. */
interface Place { agentId: string, agentModeWorkspacePath: string, agentModeGit?: Record<string, unknown> }

/** Without a time the turn has ended with the answer. */
export type TurnAnswer = SendPromptAnswer & { endedAt?: number }

export interface Turn {
  request: Pick<SendPromptRequest, 'sessionId'>
  /** Missing when the agent has gone on by itself. */
  userMessage?: MessageNode
  reply: MessageNode
  writer: ReturnType<typeof createTurnWriter>
  /** What the agent has sent besides text. */
  blocks: unknown[]
  /** Resolves when the agent's turn has ended. */
  work: () => Promise<TurnAnswer>
  hear?: (update: ACPStreamUpdate) => void
}

interface Beginning {
  /** What the screen showed when the prompt was sent. */
  shown: AgentModeSetup
  signal: AbortSignal
  show: (stage: AgentModeStartStage) => void
}

interface TurnBeginningsOptions {
  splitId: string
  session: SplitSession
  setup: SplitSetup
  messages: SplitMessages
}

/** Writes the messages of a turn, however it begins, and answers the turn. */
export function createTurnBeginnings({ splitId, session, setup, messages }: TurnBeginningsOptions) {
  const conversation = useActiveTextConversationSession()
  const ids = placeOfSplit(splitId)
  const { tree, turnEvents } = messages

  async function saveConversation(text: string): Promise<void> {
    const { activeConversation } = conversation
    if (!activeConversation.isTransient || activeConversation.id !== ids.conversationId)
      return
    if (!await conversation.saveActiveConversation({ titleHint: provisionalTitleOf(readablePrompt(text)) }))
      throw new Error(t('conversation.saveErrorMessage'))
  }

  const append = async (parent: MessageNode, message: Parameters<typeof tree.appendAndSaveMessageNode>[0]): Promise<MessageNode> =>
    (await tree.appendAndSaveMessageNode(message, parent)).unwrap()

  function appendPrompt(
    parent: MessageNode,
    text: string,
    attachments: AttachmentReference[],
    persona: PromptPersona | undefined,
    { agentId, ...place }: Place,
  ): Promise<MessageNode> {
    const { id, name, avatarImageDataUrl, avatarIconName } = persona?.context ?? {}
    return append(parent, {
      role: USER_ROLE,
      content: [{ type: 'text', text }],
      attachments: attachments.length > 0 ? attachments : null,
      extras: {
        agentModeData: { messageType: 'user', agentId } satisfies AgentModeMessageData,
        ...place,
        ...persona && { userPersonaContext: { id, name, avatarImageDataUrl, avatarIconName } },
      },
    })
  }

  const appendReply = (parent: MessageNode, info: ACPSessionInfo, { agentId, ...place }: Place) => append(parent, {
    role: ASSISTANT_ROLE,
    content: null,
    attachments: null,
    extras: {
      isStreaming: true,
      ...place,
      agentModeData: { messageType: 'agent', agentId, ...modelOfSession(info), turnEvents: [] } satisfies AgentModeMessageData,
    },
  })

  const writeTurn = (reply: MessageNode, startedAt?: number) => ({
    reply,
    blocks: [],
    writer: createTurnWriter({ splitId, node: reply, startedAt, show: events => turnEvents.set(reply.id, events) }),
  })

  /** Git completes what it has begun, even after a stop: a worktree that was made belongs to the next prompt, which waits for it. */
  const inGitOrder = createOrder()
  async function prepareFolder(signal: AbortSignal) {
    signal.throwIfAborted()
    const { agentId, workspacePath = '' } = setup.startRequest()
    try {
      const workspace = await prepareWorkspace({ splitId, agentId, workspacePath, isFirst: !session.sessionId.value, signal })
      if (workspace)
        await setup.takeFolder(workspace.workspacePath, workspacePath)
      return workspace
    }
    catch (error) {
      // The error may say where uncommitted changes are, so it is shown even after a stop.
      if (signal.aborted && error !== signal.reason)
        void session.fail(error)
      throw error
    }
  }

  /** Loads the session again if it was closed to make room for another one. */
  async function send(request: SendPromptRequest): Promise<SendPromptAnswer> {
    try {
      return await requestAgents('agents:sendPrompt', request)
    }
    catch (error) {
      if (!(error instanceof AgentRequestError) || error.status !== 404)
        throw error
      session.outdate()
      const { id } = await session.load(request.sessionId, setup.startRequest())
      // "Stop" cancels the session with this id.
      request.sessionId = id
      return requestAgents('agents:sendPrompt', request)
    }
  }

  /** Writes both messages once all stands ready. Throws when the prompt cannot go out; then nothing has been written. */
  async function beginPrompted({ prompt, selectableAttachments = [], answeredId }: TurnRequest, { shown, signal, show }: Beginning): Promise<Turn | undefined> {
    signal.throwIfAborted()
    if (!shown.agentId || !setup.isInForce(shown) || !await setup.settleFolder())
      return undefined
    // Only the conversation on screen can be saved, and the user may leave it while its folder is prepared.
    await saveConversation(prompt)
    await messages.open()
    const workspace = await untilAborted(inGitOrder(() => prepareFolder(signal)), signal)
    if (!workspace)
      return undefined
    show('starting_session')
    const leaf = (answeredId && tree.findNodeInTree(answeredId)) || messages.findEnd()
    if (!leaf)
      throw new Error(t('chatSplit.unreadable'))
    const persona = await findPromptPersona(splitId)
    const lineage = tree.collectLineageMessageNodesInTree(leaf.id)
    const info = await untilAborted(
      session.openFor(lineage, { ...setup.startRequest(), ...persona?.memory && { userPersonaMemory: persona.memory } }, signal),
      signal,
    )
    if (info.modeProblem)
      throw new Error(info.modeProblem)
    setup.takeStart(info)

    show('sending_prompt')
    const attachments = copyRecord(selectableAttachments.filter(({ isSelected }) => isSelected))
    const unheard = session.findUnheard(answeredId ? lineage.slice(0, -1) : lineage)
    const earlier = tellEarlier(unheard)
    const request = await buildPromptRequest({
      prompt,
      earlier,
      earlierFiles: filesOfPrompts(unheard),
      attachments,
      session: info,
      persona,
      isFirst: session.isNew() || !hasHeardOfSkills(lineage, info),
      signal,
    })
    signal.throwIfAborted()
    const place: Place = { agentId: info.agentId, agentModeWorkspacePath: info.workspacePath, ...workspace.gitStamp && { agentModeGit: workspace.gitStamp } }
    messages.forgetRollback()
    const userMessage = answeredId ? leaf : await appendPrompt(leaf, prompt, attachments, persona, place)
    const reply = await appendReply(userMessage, info, place)
    await restoreIfArchived(ids.conversationId)
    async function work(): Promise<SendPromptAnswer> {
      if (signal.aborted)
        return { stopReason: 'cancelled' }
      void session.keepLastReply(request.sessionId, reply.id)
      const answer = await send(request)
      if (!earlier || request.prompt.startsWith(earlier))
        session.noteTold()
      return answer
    }
    return { ...writeTurn(reply), request, userMessage, work }
  }

  /** Begins a turn without a prompt. Its reply stands below the last one that the session has written. */
  async function beginUnasked(last: MessageNode, info: ACPSessionInfo, signal: AbortSignal): Promise<Turn> {
    const { agentModeGit } = last.extras as Partial<Place>
    const reply = await appendReply(last, info, { agentId: info.agentId, agentModeWorkspacePath: info.workspacePath, ...agentModeGit && { agentModeGit } })
    void session.keepLastReply(info.id, reply.id)
    return {
      ...writeTurn(reply),
      request: { sessionId: info.id },
      ...followUnaskedTurn({ session, sessionId: info.id, events: () => turnEvents.get(reply.id) ?? [], signal }),
    }
  }

  /** Goes on with a turn during which the page was loaded anew. */
  async function resume(reply: MessageNode, userMessage: MessageNode | undefined, signal: AbortSignal): Promise<Turn> {
    const sessionId = session.sessionId.value!
    await tree.updateMessageNode(reply.id, { extras: { isStreaming: true, status: null } })
    const end = followUnaskedTurn({ session, sessionId, isPrompted: userMessage !== undefined, events: () => turnEvents.get(reply.id) ?? [], signal })
    return { ...writeTurn(reply, parseDatabaseTimestamp(reply.createdAt).getTime()), userMessage, request: { sessionId }, ...end }
  }

  /** Takes up the session after the page was loaded anew. Answers what the agent has told in the turn that was cut off then, if there is one. */
  async function takeUpCutOff() {
    const reply = tree.findNodeInTree(session.lastReplyOf(session.sessionId.value!) ?? '')
    const isCutOff = reply?.extras?.status === 'aborted' && dataOfReply(reply)?.durationMs === undefined
    const parent = tree.findNodeInTree(reply?.branchParentId ?? '')
    const userMessage = parent?.role === USER_ROLE ? parent : undefined
    const since = !isCutOff ? undefined : userMessage ? 0 : turnEvents.get(reply.id)?.[0]?.timestamp
    const told = await session.takeUp(since)
    // Unless the whole turn is known, the stored reply stays: it holds more.
    if (!told || since === undefined || (!userMessage && told[0]?.timestamp !== since))
      return undefined
    return { told, resume: (signal: AbortSignal) => resume(reply!, userMessage, signal) }
  }

  return { beginPrompted, beginUnasked, takeUpCutOff }
}
