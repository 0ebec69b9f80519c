import type { ACPStreamUpdate, ACPToolCallInfo } from '#shared/agents/sessionEvents.ts'
import type { AgentModePrompt, AgentModeQueuedPrompt, AgentModeStartStage } from './agentModeMembers.ts'
import type { SplitMessages } from './splitMessages.ts'
import type { SplitPlans } from './splitPlans.ts'
import type { SplitSession } from './splitSession.ts'
import type { SplitSetup } from './splitSetup.ts'
import type { Turn, TurnRequest } from './turnBeginnings.ts'
import { useEventBus } from '@vueuse/core'
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { useSplitTurn } from '#ui/chat/send/splitTurn.ts'
import { setSplitStreamingFlag } from '#ui/chat/send/streamingSplits.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { keepSplit } from '#ui/chat/session/splitState.ts'
import { placeOfSplit } from '#ui/chat/split/placeOfSplit.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { requestAgents } from '../agents/requestAgents.ts'
import { returnPrompts } from '../composer/returnPrompts.ts'
import { followNeighbours } from './followNeighbours.ts'
import { keepQueue } from './keepQueue.ts'
import { findPlanOfCall } from './planOfCall.ts'
import { storeOutcome } from './storeOutcome.ts'
import { createTurnBeginnings } from './turnBeginnings.ts'
import { isWork } from './unaskedTurn.ts'

/** What a stopped agent still says so soon afterwards belongs to what was stopped. */
const ECHO_MS = 2000

/** What a split and its agent are doing. */
type Phase
  = | { name: 'free' }
    /** A prompt is on its way, and not written down. With `hasWaited` it comes from the queue. */
    | { name: 'starting', stage: AgentModeStartStage, hasWaited: boolean }
    /** The agent works without a prompt of this page, and its reply is not there yet. */
    | { name: 'opening', untold: ACPStreamUpdate[] }
    /** The reply takes what the agent tells. */
    | { name: 'answering', turn: Turn }
    /** The agent has ended. What it still tells belongs to the next turn. */
    | { name: 'storing', untold: ACPStreamUpdate[] }

interface TurnOptions {
  splitId: string
  session: SplitSession
  setup: SplitSetup
  messages: SplitMessages
  plans: SplitPlans
}

const untoldIn = (phase: Phase) => 'untold' in phase ? phase.untold : []

/** From a prompt to the end of what the agent does about it, one turn at a time. */
export function createAgentTurns({ splitId, session, setup, messages, plans }: TurnOptions) {
  const conversation = useActiveTextConversationSession()
  const ids = placeOfSplit(splitId)
  const { tree, turnEvents } = messages
  const turn = useSplitTurn(splitId)
  const { beginPrompted, beginUnasked, takeUpCutOff } = createTurnBeginnings({ splitId, session, setup, messages })
  /** Only `occupy`, `start` and `run` set the phase. */
  const phase = shallowRef<Phase>({ name: 'free' })
  let stopper = new AbortController()
  const isCancelling = ref(false)
  const queuedPrompts = ref<AgentModeQueuedPrompt[]>([])
  keepQueue(splitId, queuedPrompts)
  let stoppedAt = 0

  /** After the page was loaded anew, goes on with the reply that the agent was writing, and shows all of it. */
  async function takeUp(): Promise<void> {
    await messages.open()
    const cutOff = await takeUpCutOff()
    if (!cutOff || turn.isBusy.value)
      return
    const hasPlan = cutOff.told.some(({ type }) => type === 'plan')
    occupy({ name: 'opening', untold: cutOff.told }, async (signal) => {
      const resumed = await cutOff.resume(signal)
      // Without a wait before `run`, which tells the plan.
      if (hasPlan)
        plans.takeUp()
      return run(resumed)
    })
  }
  /** Prompts wait until it is known whether the agent is still at work. */
  let takingUp: Promise<void> | undefined = session.sessionId.value && isRunningAsApp ? takeUp().finally(() => takingUp = undefined) : undefined

  /** Writes a turn, from its first word until all of it is stored. */
  async function run(current: Turn): Promise<boolean> {
    void setSplitStreamingFlag({ ...ids, isStreaming: true })
    const untold = untoldIn(phase.value)
    phase.value = { name: 'answering', turn: current }
    untold.forEach(update => note(current, update))
    const answer = await Result.from(current.work)
    phase.value = { name: 'storing', untold: [] }
    isCancelling.value = false
    plans.end()
    const status = await storeOutcome({ ids, session, setup, messages }, current, answer)
    if (status === 'aborted')
      stoppedAt = Date.now()
    return status !== 'error'
  }

  async function showPlan(call: ACPToolCallInfo, current: Turn): Promise<void> {
    const plan = await findPlanOfCall(call)
    if (plan && phase.value.name === 'answering' && phase.value.turn === current)
      plans.planMarkdown.value = plan
  }

  /** Keeps the split busy until the work has ended. Then the agent goes on, or the next prompt that waits. */
  function occupy(beginning: Phase, work: (signal: AbortSignal) => Promise<boolean>): void {
    // At once: the second of two quick presses of Enter must find the split busy.
    const release = turn.hold()
    phase.value = beginning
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
      const missed = untoldIn(phase.value)
      phase.value = { name: 'free' }
      isCancelling.value = false
      const mayGoOn = isDone && !leaving.aborted
      // The agent may have gone on while its last reply was being stored; then the next prompt waits for that, too.
      if (!mayGoOn || !follow(missed))
        goOn(mayGoOn)
      // Last: when the user has left the conversation, the next turn must keep the split's state by now.
      release()
    })
  }

  /** Resolves as soon as the prompt is written down, or is known not to go out. */
  function start(request: TurnRequest, hasWaited = false): Promise<boolean> {
    const shown = { ...setup.setup.value }
    const isFirst = conversation.activeConversation.isTransient
    const taken = Promise.withResolvers<boolean>()
    const at = (stage: AgentModeStartStage): Phase => ({ name: 'starting', stage, hasWaited })
    session.lastError.value = null
    occupy(at('preparing_git'), async (signal) => {
      try {
        const begun = await setup.inOrder(() => beginPrompted(request, { shown, signal, show: stage => phase.value = at(stage) }))
        taken.resolve(begun !== undefined)
        // Without a wait between: the next prompt must find the agent at work.
        return begun !== undefined && await run(begun)
      }
      finally {
        // No session was opened: no conversation has begun.
        if (isFirst && phase.value.name === 'starting' && !session.sessionId.value)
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
    occupy({ name: 'opening', untold: news }, async signal => run(await beginUnasked(last, info!, signal)))
    return true
  }

  const returnQueue = () => void returnPrompts(splitId, queuedPrompts.value.splice(0))

  /** Sends the next prompt that waits. When the turn has failed, all of them return to the composer. */
  function goOn(isDone: boolean): void {
    const next = isDone ? queuedPrompts.value.shift() : undefined
    if (next) {
      void start(next, true).then((isTaken) => {
        if (!isTaken)
          void returnPrompts(splitId, [next, ...queuedPrompts.value.splice(0)])
      })
    }
    else {
      returnQueue()
    }
  }

  /** Sends a prompt, or lets it wait until the agent has ended. Answers false when the prompt stays with its user. */
  async function submit(request: AgentModePrompt, isOfNeighbour = false): Promise<boolean> {
    if (!request.prompt.trim() && !request.selectableAttachments?.some(({ isSelected }) => isSelected))
      return false
    if (takingUp)
      await takingUp
    const now = phase.value
    if (now.name === 'free')
      return !turn.isBusy.value && start(request)
    // Enter was pressed twice.
    if (now.name === 'starting' && !now.hasWaited && !isOfNeighbour)
      return false
    queuedPrompts.value.push({ ...copyRecord(request), id: generateId() })
    return true
  }

  const { sendPrompt } = followNeighbours(splitId, submit)

  async function endTurn(): Promise<void> {
    stopper.abort()
    if (isCancelling.value)
      return
    const now = phase.value
    isCancelling.value = now.name !== 'free'
    // When the agent has gone on by itself, it is at work before its reply is there.
    const sessionId = now.name === 'answering' ? now.turn.request.sessionId : 'untold' in now && session.sessionId.value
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

  /** Set while the agent has left something running, for which the split is kept. */
  let letGo: (() => void) | undefined
  /** With the session ends all that the agent has left running. */
  function endRunning(): void {
    letGo?.()
    letGo = undefined
  }
  watch(() => session.currentSession.value?.id, endRunning)

  onScopeDispose(onDeleted('split', (deleted) => {
    if (!deleted.includes(splitId))
      return
    void stop()
    endRunning()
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
      plans.update(update.plan.entries, update.timestamp)
    if (update.type === 'tool_call') {
      void showPlan(update.toolCall, current)
      if (update.toolCall.mayGoOn)
        letGo ??= keepSplit(splitId)
    }
    if (update.type === 'agent_message')
      current.blocks.push(...(update.contentBlocks ?? []).filter(block => (block as { type?: string } | null)?.type !== 'text'))
    current.writer.record(update)
  }

  return {
    /** What the agent tells. */
    record(update: ACPStreamUpdate): void {
      const now = phase.value
      if (now.name === 'answering')
        note(now.turn, update)
      else if ('untold' in now)
        now.untold.push(update)
      // While a prompt is just starting, another reply would take its answer.
      else if (!turn.isBusy.value)
        follow([update])
    },
    members: {
      isStreaming: computed(() => turn.isStreaming.value),
      isCancelling: computed(() => isCancelling.value),
      startStage: computed(() => phase.value.name === 'starting' ? phase.value.stage : null),
      cancelGeneration: stop,
      resendMessage,
      sendPrompt,
      queuedPrompts: computed(() => queuedPrompts.value),
      removeQueuedPrompt: (id: string) => void (queuedPrompts.value = queuedPrompts.value.filter(queued => queued.id !== id)),
      async steerQueuedPrompt(id: string): Promise<void> {
        queuedPrompts.value.sort((a, b) => Number(b.id === id) - Number(a.id === id))
        await endTurn()
      },
    },
  }
}
