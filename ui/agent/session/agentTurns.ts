import type { ACPStreamUpdate, ACPToolCallInfo } from '#shared/agents/sessionEvents.ts'
import type { ACPSessionInfo, SendPromptAnswer, SendPromptRequest } from '#shared/channels/agents.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { AgentModePrompt, AgentModeQueuedPrompt, AgentModeSetup, AgentModeStartStage } from './agentModeMembers.ts'
import type { PromptPersona } from './promptContent.ts'
import type { SplitMessages } from './splitMessages.ts'
import type { SplitPlans } from './splitPlans.ts'
import type { SplitSession } from './splitSession.ts'
import type { SplitSetup } from './splitSetup.ts'
import type { AgentModeMessageData } from './turnEvents.ts'
import type { TurnOutcome } from './turnWriter.ts'
import { useEventBus } from '@vueuse/core'
import { computed, onScopeDispose, ref, watch } from 'vue'
import { createOrder } from '#shared/createOrder.ts'
import { promptsOf, provisionalTitleOf } from '#ui/chat/send/conversationTitle.ts'
import { useSplitTurn } from '#ui/chat/send/splitTurn.ts'
import { setSplitStreamingFlag } from '#ui/chat/send/streamingSplits.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { lastingSplitIds, useSplitPrompt } from '#ui/chat/session/splitState.ts'
import { placeOfSplit } from '#ui/chat/split/placeOfSplit.ts'
import { takesOverFrom } from '#ui/chat/split/syncedNeighbours.ts'
import { useSplitSync } from '#ui/chat/split/useSplitSync.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/constants/messages.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { runJob } from '#ui/core/jobs.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { parseDatabaseTimestamp } from '#ui/data/timestamps.ts'
import { untilAborted } from '#ui/models/call/untilAborted.ts'
import { AgentRequestError, requestAgents } from '../agents/requestAgents.ts'
import { readablePrompt } from '../composer/promptDocument.ts'
import { returnPrompts, takePrompt } from '../composer/returnPrompts.ts'
import { prepareWorkspace } from '../git/prepareWorkspace.ts'
import { saveAgentFiles } from './agentFiles.ts'
import { keepCheckpoint } from './checkpoints.ts'
import { filesOfPrompts, tellEarlier } from './earlierMessages.ts'
import { keepQueue } from './keepQueue.ts'
import { modelOfSession } from './modelOfSession.ts'
import { nameAgentConversation } from './nameAgentConversation.ts'
import { findPlanOfCall } from './planOfCall.ts'
import { buildPromptRequest, findPromptPersona, hasHeardOfSkills } from './promptContent.ts'
import { findReadyFollowers } from './skipBusyFollowers.ts'
import { dataOfReply } from './storedTurn.ts'
import { createTurnWriter } from './turnWriter.ts'
import { followUnaskedTurn, isWork } from './unaskedTurn.ts'

interface TurnRequest extends AgentModePrompt {
  /** The prompt that gets another reply: no new one is written. */
  answeredId?: string
}

/** Where the agent worked, as the prompt and its reply remember it. */
interface Place { agentId: string, agentModeWorkspacePath: string, agentModeGit?: Record<string, unknown> }

/** Without a time the turn has ended with the answer. */
export type TurnAnswer = SendPromptAnswer & { endedAt?: number }

interface Turn {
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

/** The model has reached its limit, refuses to go on, or has used up its steps. */
const END_REASONS: Record<string, TurnOutcome['endReason']> = { max_tokens: 'length', refusal: 'content-filter', max_turn_requests: 'steps' }

/** What a stopped agent still says so soon afterwards belongs to what was stopped. */
const ECHO_MS = 2000

interface TurnOptions {
  splitId: string
  session: SplitSession
  setup: SplitSetup
  messages: SplitMessages
  plans: SplitPlans
}

/** From a prompt to the end of what the agent does about it, one turn at a time. */
export function createAgentTurns({ splitId, session, setup, messages, plans }: TurnOptions) {
  const conversation = useActiveTextConversationSession()
  const ids = placeOfSplit(splitId)
  const { tree, turnEvents } = messages
  const turn = useSplitTurn(splitId)
  /** True from the moment in which a prompt is written down, or the agent goes on by itself, until all of the reply is stored. New prompts wait meanwhile. */
  let isWorking = false
  /** A prompt that has waited is about to be written down. */
  let isGoingOn = false
  let stopper = new AbortController()
  const syncedPrompts = useEventBus(BUS_MESSAGES.SYNC_PROMPT)
  const { isCurrentlySyncing } = useSplitSync(splitId)
  const startStage = ref<AgentModeStartStage | null>(null)
  const isCancelling = ref(false)
  const queuedPrompts = ref<AgentModeQueuedPrompt[]>([])
  keepQueue(splitId, queuedPrompts)
  let running: Turn | undefined
  /** What the agent sends before its reply is there. */
  let untold: ACPStreamUpdate[] = []
  let stoppedAt = 0

  async function saveConversation(text: string): Promise<void> {
    const { activeConversation } = conversation
    if (!activeConversation.isTransient || activeConversation.id !== ids.conversationId)
      return
    if (!await conversation.saveActiveConversation({ titleHint: provisionalTitleOf(readablePrompt(text)) }))
      throw new Error(t('conversation.saveErrorMessage'))
  }

  async function append(parent: MessageNode, message: Pick<MessageNode, 'role' | 'attachments' | 'extras'> & { content: { type: 'text', text: string }[] | null }): Promise<MessageNode> {
    const isRoot = parent.id === tree.messageTree.value?.id
    const appended = await tree.appendAndSaveMessageNode({ ...message, branchParentId: isRoot ? null : parent.id }, parent)
    const node = appended.unwrap()
    if (parent.children.length > 1)
      tree.setActiveLineagePathForNodeToLast(parent.id)
    return node
  }

  function appendPrompt(parent: MessageNode, text: string, attachments: AttachmentReference[], persona: PromptPersona | undefined, { agentId, ...place }: Place): Promise<MessageNode> {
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
    extras: { isStreaming: true, ...place, agentModeData: { messageType: 'agent', agentId, ...modelOfSession(info), turnEvents: [] } satisfies AgentModeMessageData },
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

  /** Writes both messages once all stands ready. Throws when the prompt cannot go out; then nothing has been written. */
  async function begin({ prompt, selectableAttachments = [], answeredId }: TurnRequest, shown: AgentModeSetup, signal: AbortSignal): Promise<Turn | undefined> {
    signal.throwIfAborted()
    if (!shown.agentId || !setup.isInForce(shown) || !await setup.settleFolder())
      return undefined
    // Only the conversation on screen can be saved, and the user may leave it while its folder is prepared.
    await saveConversation(prompt)
    await messages.open()
    const workspace = await untilAborted(inGitOrder(() => prepareFolder(signal)), signal)
    if (!workspace)
      return undefined
    startStage.value = 'starting_session'
    const leaf = (answeredId && tree.findNodeInTree(answeredId)) || messages.findEnd()
    if (!leaf)
      throw new Error(t('chatSplit.unreadable'))
    const persona = await findPromptPersona(splitId)
    const lineage = tree.collectLineageMessageNodesInTree(leaf.id)
    const info = await untilAborted(session.openFor(lineage, { ...setup.startRequest(), ...persona?.memory && { userPersonaMemory: persona.memory } }, signal), signal)
    if (info.modeProblem)
      throw new Error(info.modeProblem)
    setup.takeStart(info)

    startStage.value = 'sending_prompt'
    const attachments = copyRecord(selectableAttachments.filter(({ isSelected }) => isSelected))
    const unheard = session.findUnheard(answeredId ? lineage.slice(0, -1) : lineage)
    const earlier = tellEarlier(unheard)
    const request = await buildPromptRequest({ prompt, earlier, earlierFiles: filesOfPrompts(unheard), attachments, session: info, persona, isFirst: session.isNew() || !hasHeardOfSkills(lineage, info), signal })
    signal.throwIfAborted()
    const place: Place = { agentId: info.agentId, agentModeWorkspacePath: info.workspacePath, ...workspace.gitStamp && { agentModeGit: workspace.gitStamp } }
    messages.forgetRollback()
    const userMessage = answeredId ? leaf : await appendPrompt(leaf, prompt, attachments, persona, place)
    const reply = await appendReply(userMessage, info, place)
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

  const writeTurn = (reply: MessageNode, startedAt?: number) => ({ reply, blocks: [], writer: createTurnWriter({ splitId, node: reply, startedAt, show: events => turnEvents.set(reply.id, events) }) })

  /** Begins a turn without a prompt. Its reply stands below the last one that the session has written. */
  async function beginUnasked(last: MessageNode, info: ACPSessionInfo, signal: AbortSignal): Promise<Turn> {
    const { agentModeGit } = last.extras as Partial<Place>
    const reply = await appendReply(last, info, { agentId: info.agentId, agentModeWorkspacePath: info.workspacePath, ...agentModeGit && { agentModeGit } })
    void session.keepLastReply(info.id, reply.id)
    return { ...writeTurn(reply), request: { sessionId: info.id }, ...followUnaskedTurn({ session, sessionId: info.id, events: () => turnEvents.get(reply.id) ?? [], signal }) }
  }

  /** Goes on with a turn during which the page was loaded anew. */
  async function resume(reply: MessageNode, userMessage: MessageNode | undefined, signal: AbortSignal): Promise<Turn> {
    const sessionId = session.sessionId.value!
    await tree.updateMessageNode(reply.id, { extras: { isStreaming: true, status: null } })
    const end = followUnaskedTurn({ session, sessionId, isPrompted: userMessage !== undefined, events: () => turnEvents.get(reply.id) ?? [], signal })
    return { ...writeTurn(reply, parseDatabaseTimestamp(reply.createdAt).getTime()), userMessage, request: { sessionId }, ...end }
  }

  /** After the page was loaded anew, goes on with the reply that the agent was writing, and shows all of it. */
  async function takeUp(): Promise<void> {
    await messages.open()
    const reply = tree.findNodeInTree(session.lastReplyOf(session.sessionId.value!) ?? '')
    const isCutOff = reply?.extras?.status === 'aborted' && dataOfReply(reply)?.durationMs === undefined
    const parent = tree.findNodeInTree(reply?.branchParentId ?? '')
    const userMessage = parent?.role === USER_ROLE ? parent : undefined
    const since = !isCutOff ? undefined : userMessage ? 0 : turnEvents.get(reply.id)?.[0]?.timestamp
    const told = await session.takeUp(since)
    // Unless the whole turn is known, the stored reply stays: it holds more.
    if (!told || since === undefined || turn.isBusy.value || (!userMessage && told[0]?.timestamp !== since))
      return
    isWorking = true
    untold = told
    occupy(async signal => run(await resume(reply!, userMessage, signal)))
  }
  /** Prompts wait until it is known whether the agent is still at work. */
  let takingUp: Promise<void> | undefined = session.sessionId.value && isRunningAsApp ? takeUp().finally(() => takingUp = undefined) : undefined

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
      // `endTurn` cancels the session with this id.
      request.sessionId = id
      return requestAgents('agents:sendPrompt', request)
    }
  }

  /** Writes a turn, from its first word until all of it is stored. */
  async function run(current: Turn): Promise<boolean> {
    const { request, reply, writer, blocks } = current
    void setSplitStreamingFlag({ ...ids, isStreaming: true })
    running = current
    startStage.value = null
    untold.splice(0).forEach(update => note(current, update))
    const answer = await Result.from(current.work)
    running = undefined
    isCancelling.value = false
    plans.end()
    const attachments = (await Result.from(() => saveAgentFiles(blocks))).unwrap(saved => saved, () => [])
    const outcome: TurnOutcome = answer.isErr
      ? { status: 'error', errorMessage: answer.error.message, attachments }
      : { status: answer.value.stopReason === 'cancelled' ? 'aborted' : null, endReason: END_REASONS[answer.value.stopReason ?? ''], endedAt: answer.value.endedAt, attachments }
    if (answer.isErr)
      void session.fail(answer.error)
    else
      session.takeUsage(answer.value.usage)
    const isNoted = setSplitStreamingFlag({ ...ids, isStreaming: false })
    await writer.end(outcome)
    void session.keepUsage()
    await isNoted
    if (outcome.status === 'aborted')
      stoppedAt = Date.now()
    if (outcome.status === null) {
      void setup.inOrder(() => keepCheckpoint(request.sessionId, () => tree.findNodeInTree(reply.id) ?? reply))
      nameConversation(current)
    }
    return outcome.status !== 'error'
  }

  /** What was stopped or has failed says too little; the next reply gives the title. */
  function nameConversation({ userMessage, reply }: Turn): void {
    if (!userMessage)
      return
    const said = (turnEvents.get(reply.id) ?? []).filter(({ type }) => type === 'assistant_output').map(({ content }) => content).join('\n\n')
    const prompts = promptsOf(tree.messageTree.value ?? userMessage).map(readablePrompt)
    void nameAgentConversation({ ...ids, agentId: dataOfReply(reply)?.agentId, prompts, messages: [{ role: USER_ROLE, text: getMessageContentText(userMessage.content) }, { role: ASSISTANT_ROLE, text: said }] })
  }

  async function showPlan(call: ACPToolCallInfo, current: Turn): Promise<void> {
    const plan = await findPlanOfCall(call)
    if (plan && running === current)
      plans.planMarkdown.value = plan
  }

  /** Keeps the split busy until the work has ended, and then sends what waits. */
  function occupy(work: (signal: AbortSignal) => Promise<boolean>): void {
    // At once: the second of two quick presses of Enter must find it.
    const release = turn.hold()
    stopper = new AbortController()
    const { signal } = stopper
    void runJob({ name: t('message.writingReply'), isQuiet: true, writesInto: Object.values(ids) }, async ({ signal: leaving }) => {
      leaving.addEventListener('abort', stop)
      const isDone = await work(signal).catch((error) => {
        if (!signal.aborted) {
          logError('[agentMode] A turn could not begin', error)
          void session.fail(error)
        }
        return false
      })
      startStage.value = null
      isCancelling.value = false
      isWorking = false
      const mayGoOn = isDone && !leaving.aborted
      const missed = untold.splice(0)
      // The agent may have gone on while its last reply was being stored; then the next prompt waits for that, too.
      if (!mayGoOn || !follow(missed))
        goOn(mayGoOn)
      // Tears down the split when the user has left its conversation, unless another turn has begun.
      release()
    })
  }

  /** Resolves as soon as the prompt is written down, or is known not to go out. */
  function start(request: TurnRequest): Promise<boolean> {
    const shown = { ...setup.setup.value }
    const isFirst = conversation.activeConversation.isTransient
    const taken = Promise.withResolvers<boolean>()
    session.lastError.value = null
    startStage.value = 'preparing_git'
    occupy(async (signal) => {
      try {
        const begun = await setup.inOrder(() => begin(request, shown, signal))
        isWorking = begun !== undefined
        taken.resolve(isWorking)
        return begun !== undefined && await run(begun)
      }
      finally {
        // No session was opened: no conversation has begun.
        if (isFirst && !isWorking && !session.sessionId.value)
          await conversation.takeBackConversation(ids)
        taken.resolve(false)
      }
    })
    return taken.promise
  }

  /** Begins a turn when the agent has gone on by itself, as Claude does when a command in the background has ended. Answers whether there is anything new. */
  function follow(updates: ACPStreamUpdate[]): boolean {
    const info = session.currentSession.value
    const lastId = info && session.lastReplyOf(info.id)
    // Agents repeat calls that are already in the last reply.
    const known = new Set(turnEvents.get(lastId ?? '')?.map(({ toolCall }) => toolCall?.toolId))
    const news = updates.filter(update => update.type !== 'tool_call' || !known.has(update.toolCall.toolId))
    const last = news.some(isWork) && Date.now() - stoppedAt > ECHO_MS && lastId && (tree.findNodeInTree(lastId) ?? messages.findEnd())
    if (!last)
      return false
    isWorking = true
    untold = news
    occupy(async signal => run(await beginUnasked(last, info!, signal)))
    return true
  }

  const returnQueue = () => void returnPrompts(splitId, queuedPrompts.value.splice(0))

  /** Sends the next prompt that waits. When the turn has failed, all of them return to the composer. */
  function goOn(isDone: boolean): void {
    const next = isDone ? queuedPrompts.value.shift() : undefined
    if (next) {
      isGoingOn = true
      void start(next).then((isTaken) => {
        isGoingOn = false
        if (!isTaken)
          returnPrompts(splitId, [next, ...queuedPrompts.value.splice(0)])
      })
    }
    else {
      returnQueue()
    }
  }

  const enqueue = (request: AgentModePrompt) => void queuedPrompts.value.push({ ...copyRecord(request), id: generateId() })

  async function submit(request: AgentModePrompt): Promise<boolean> {
    if (!request.prompt.trim() && !request.selectableAttachments?.some(({ isSelected }) => isSelected))
      return false
    if (takingUp)
      await takingUp
    if (!isWorking && !isGoingOn)
      return !turn.isBusy.value && start(request)
    enqueue(request)
    return true
  }

  /** The text that this field has last taken over from a split in sync. */
  let mirrored: string | undefined

  /** Takes over what is typed in a split in sync, but keeps a text that was written here. A field with just the beginning of the new text took that over before both were linked. */
  function mirror(text: string): void {
    const field = useSplitPrompt(splitId)
    if (text.startsWith(field.value) || field.value === mirrored)
      field.value = mirrored = text
  }

  /** Removes from the field what it has taken over of a prompt, even when one of the two texts has grown since. Texts that only begin alike are the split's own. */
  function takeMirrored(prompt: string): void {
    const field = useSplitPrompt(splitId)
    const isLonger = field.value === mirrored && field.value.startsWith(prompt)
    // When the prompt cannot be sent, it returns here as this split's own text.
    mirrored = undefined
    if (!isLonger && !prompt.startsWith(field.value))
      return
    takePrompt(splitId, field.value.slice(0, prompt.length))
    mirrored = field.value
  }

  /** A prompt to a split in sync goes to this split's agent, too. */
  onScopeDispose(syncedPrompts.on(async ({ prompt, originId, shouldSubmit, targetSplitIds, selectableAttachments }) => {
    if (!takesOverFrom(splitId, originId) || (targetSplitIds && !targetSplitIds.includes(splitId)))
      return
    if (!shouldSubmit)
      return mirror(prompt)
    takeMirrored(prompt)
    const request = { prompt, selectableAttachments: selectableAttachments as AttachmentReference[] | undefined }
    if (startStage.value !== null)
      enqueue(request)
    else if (!await submit(request))
      await returnPrompts(splitId, [request])
  }))

  async function endTurn(): Promise<void> {
    stopper.abort()
    if (isCancelling.value)
      return
    isCancelling.value = isWorking || startStage.value !== null
    // When the agent has gone on by itself, it is at work before its reply is there.
    const sessionId = running?.request.sessionId ?? (isWorking && session.sessionId.value)
    if (sessionId)
      await requestAgents('agents:cancelGeneration', { sessionId }).catch(error => logError('[agentMode] A turn could not be cancelled', error))
  }

  /** Also returns the prompts that wait: after a stop none of them is to begin. */
  function stop(): Promise<void> {
    returnQueue()
    return endTurn()
  }

  async function resendMessage(messageId: string): Promise<boolean> {
    await takingUp
    if (turn.isBusy.value)
      return false
    const node = tree.findNodeInTree(messageId)
    const answered = node?.role === USER_ROLE ? node : tree.findNodeInTree(node?.branchParentId ?? '')
    if (answered?.role !== USER_ROLE)
      return false
    const attachments = (answered.attachments ?? []).map(attachment => ({ ...attachment, isSelected: attachment.isSelected !== false }))
    return start({ prompt: getMessageContentText(answered.content), selectableAttachments: attachments, answeredId: answered.id })
  }

  /** With the session ends all that the agent has left running, for which the split was kept. */
  function letGo(): void {
    // Releasing a split that is not shown tears down its state.
    if (lastingSplitIds.delete(splitId))
      turn.hold()()
  }
  watch(() => session.currentSession.value?.id, letGo)

  onScopeDispose(onDeleted('split', (deleted) => {
    if (!deleted.includes(splitId))
      return
    void stop()
    letGo()
  }))
  onScopeDispose(useEventBus(BUS_MESSAGES.FORCE_STOP_STREAMING).on(({ splitIds }) => {
    if (!splitIds || splitIds.includes(splitId))
      void stop()
  }))

  function note(current: Turn, update: ACPStreamUpdate): void {
    current.hear?.(update)
    if (update.type === 'usage' || update.type === 'turn_end')
      return
    if (update.type === 'plan')
      plans.update(update.plan.entries)
    if (update.type === 'tool_call') {
      void showPlan(update.toolCall, current)
      if (update.toolCall.mayGoOn)
        lastingSplitIds.add(splitId)
    }
    if (update.type === 'agent_message')
      current.blocks.push(...(update.contentBlocks ?? []).filter(block => (block as { type?: string } | null)?.type !== 'text'))
    current.writer.record(update)
  }

  return {
    /** What the agent tells. */
    record(update: ACPStreamUpdate): void {
      if (running)
        note(running, update)
      else if (isWorking)
        untold.push(update)
      // While a prompt is just starting, another reply would take its answer.
      else if (!turn.isBusy.value)
        follow([update])
    },
    members: {
      isStreaming: computed(() => turn.isStreaming.value),
      isCancelling: computed(() => isCancelling.value),
      startStage: computed(() => startStage.value),
      cancelGeneration: stop,
      resendMessage,
      async sendPrompt(request: AgentModePrompt): Promise<boolean> {
        if (!isCurrentlySyncing.value)
          return submit(request)
        const followers = await findReadyFollowers(splitId)
        if (!followers || !await submit(request))
          return false
        syncedPrompts.emit({ ...request, originId: splitId, shouldSubmit: true, targetSplitIds: followers.ids })
        followers.tellSkipped()
        return true
      },
      queuedPrompts: computed(() => queuedPrompts.value),
      removeQueuedPrompt: (id: string) => void (queuedPrompts.value = queuedPrompts.value.filter(queued => queued.id !== id)),
      async steerQueuedPrompt(id: string): Promise<void> {
        queuedPrompts.value.sort((a, b) => Number(b.id === id) - Number(a.id === id))
        await endTurn()
      },
    },
  }
}
