import type { ACPErrorInstance } from '#shared/agents/acpError.ts'
import type { ACPConfigOption } from '#shared/agents/configOptions.ts'
import type { ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import type { ACPSessionInfo, CreateSessionRequest } from '#shared/channels/agents.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { ChatSplitExtras } from '#ui/data/schema/chatSplitExtras.ts'
import type { SessionListener } from './agentEvents.ts'
import { getCurrentScope, onScopeDispose, ref, shallowRef } from 'vue'
import { canChangeFolder, isLocalAgentId } from '#shared/agents/agentIds.ts'
import { createOrder } from '#shared/createOrder.ts'
import { SEND_ERROR_LIFE_MS } from '#ui/chat/send/reportSendError.ts'
import { useActiveTextConversationSession } from '#ui/chat/session/activeTextConversationSession.ts'
import { placeOfSplit } from '#ui/chat/split/placeOfSplit.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { tellError } from '#ui/core/notices/toast.ts'
import { fetchConversationTextById } from '#ui/data/conversations/conversationTexts.ts'
import { keepOffer } from '../agents/agentOffers.ts'
import { AgentRequestError, requestAgents, toAgentError } from '../agents/requestAgents.ts'
import { listenToSession } from './agentEvents.ts'
import { keepOnSplit } from './keepOnSplit.ts'
import { dataOfReply } from './storedTurn.ts'

/** Earlier branches can be gone back to as long as their sessions are known. */
const MOST_SESSIONS = 30

interface SplitSessionOptions extends SessionListener {
  /** The agent has changed its mode by itself, such as after a plan. */
  onModeChange: (modeId: string) => void
  /** The agent has changed another setting by itself, such as its model. */
  onSettingsChange: (session: ACPSessionInfo) => void
}

type AgentModeUsage = NonNullable<ChatSplitExtras['agentModeLatestUsage']>

const TOKEN_COUNTS = ['inputTokens', 'outputTokens', 'cachedReadTokens', 'cachedWriteTokens', 'totalTokens'] satisfies (keyof AgentModeUsage)[]

const isUnknown = (error: unknown) => error instanceof AgentRequestError && error.status === 404

/** The agent's session that belongs to a split. One is open at a time; the agent remembers the others. */
export function createSplitSession(splitId: string, { onModeChange, onSettingsChange, ...listener }: SplitSessionOptions) {
  const conversation = useActiveTextConversationSession()
  const split = conversation.availableSplits.find(({ id }) => id === splitId)
  // A split that has lost its agent begins a new session, which is told what was said before.
  const sessionId = ref((split?.agentId && split.agentSessionId) || null)
  const currentSession = shallowRef<ACPSessionInfo | null>(null)
  const isCreatingSession = ref(false)
  const isSessionLost = ref(false)
  const lastError = shallowRef<ACPErrorInstance | null>(null)
  const place = placeOfSplit(splitId)
  const latestUsage = shallowRef<AgentModeUsage | null>(split?.extras?.agentModeLatestUsage ?? null)
  /** For each session, the last reply that was written in it. A copy of the split has other replies, so it finds none here. */
  let lastReplies = split?.extras?.agentModeLastReplies ?? undefined
  const hasHeardNothing = (id: string) => lastReplies?.[id] === ''
  /** The session was begun with choices that it cannot change. */
  let isOutdated = false
  /** The id of the last message that the session knows, 'nothing' or 'all'. The next prompt tells it the rest. */
  let heardUntil = 'all'
  /** The session was open before this page was, and may lack what was chosen since. */
  let isFound = false
  /** The session's folder as it was asked for; the agent may write it in another way. */
  let openFolder: string | undefined
  let stopListening = () => {}
  const scope = getCurrentScope()!
  onScopeDispose(() => stopListening())

  /** Says why something failed above the composer, and in a note when the user has gone on to another conversation. */
  async function fail(error: unknown): Promise<void> {
    const problem = toAgentError(error)
    lastError.value = problem
    if (conversation.activeConversation.id === place.conversationId)
      return
    const left = await fetchConversationTextById(place.conversationId)
    if (left.isOk && left.value)
      tellError(t('labelled', { label: left.value.title, value: problem.message }), SEND_ERROR_LIFE_MS)
  }

  function leave(): void {
    stopListening()
    currentSession.value = null
  }

  function adopt(info: ACPSessionInfo, folder: string | undefined): void {
    leave()
    openFolder = folder
    currentSession.value = info
    isSessionLost.value = false
    keepOffer(info.agentId, info, openFolder)
    stopListening = listenToSession(info.id, {
      ...listener,
      onUpdate(update) {
        const session = currentSession.value!
        if (update.type === 'available_commands') {
          currentSession.value = { ...session, availableCommands: update.commands }
          keepOffer(info.agentId, currentSession.value, openFolder)
        }
        else if (update.type === 'usage') {
          takeUsage(update.usage)
          listener.onUpdate(update)
        }
        else if (update.type === 'current_mode_update') {
          takeSettings(session, update)
        }
        else {
          listener.onUpdate(update)
        }
      },
      onEnd() {
        leave()
        listener.onEnd()
      },
    })
  }

  function takeSettings(session: ACPSessionInfo, { modeId, configOptions }: { modeId: string | null, configOptions?: ACPConfigOption[] }): void {
    // The program itself makes the list of local models.
    if (configOptions && !isLocalAgentId(session.agentId)) {
      session = currentSession.value = { ...session, configOptions }
      onSettingsChange(session)
    }
    if (modeId && modeId !== session.modeState.currentModeId) {
      currentSession.value = { ...session, modeState: { ...session.modeState, currentModeId: modeId } }
      onModeChange(modeId)
    }
  }

  /** The agents name the numbers alike; what one leaves out is kept from before. */
  function takeUsage(usage: unknown): void {
    const { used, size, cost, ...tokens } = (typeof usage === 'object' ? usage ?? {} : {}) as Record<string, unknown>
    const numbers = Object.fromEntries(TOKEN_COUNTS.flatMap(key => typeof tokens[key] === 'number' ? [[key, tokens[key]]] : []))
    latestUsage.value = {
      ...latestUsage.value,
      ...numbers,
      ...typeof used === 'number' && { used },
      ...typeof size === 'number' && { size },
      ...Boolean(cost) && { cost: cost as AgentModeUsage['cost'] },
    }
  }

  async function remember(id: string | null): Promise<void> {
    if (sessionId.value === id)
      return
    sessionId.value = id
    await keepOnSplit(splitId, { agentSessionId: id })
  }

  /** Remembers the last reply that a session knows, also while it is being written. An empty id: the session has heard nothing yet. */
  async function keepLastReply(id: string, replyId: string): Promise<void> {
    const { [id]: _, ...others } = lastReplies ?? {}
    lastReplies = Object.fromEntries([...Object.entries(others), [id, replyId]].slice(-MOST_SESSIONS))
    await keepOnSplit(splitId, { extras: { agentModeLastReplies: lastReplies } })
  }

  /** Closes the session, which the agent goes on remembering. */
  async function close(): Promise<void> {
    const session = currentSession.value
    leave()
    if (session)
      await requestAgents('agents:terminateSession', { sessionId: session.id }).catch(() => {})
  }

  async function take({ workspacePath }: CreateSessionRequest, opened: Promise<ACPSessionInfo>): Promise<ACPSessionInfo> {
    const info = await opened
    isFound = false
    isOutdated = false
    heardUntil = hasHeardNothing(info.id) ? 'nothing' : 'all'
    adopt(info, workspacePath)
    await remember(info.id)
    return info
  }

  async function load(id: string, start: CreateSessionRequest): Promise<ACPSessionInfo> {
    const isOpen = currentSession.value?.id === id && !isOutdated
    const isMoving = start.workspacePath !== openFolder && canChangeFolder(start.agentId)
    if (isOpen && !isMoving && !isFound)
      return currentSession.value!
    if (!isOpen)
      await close()
    try {
      return await take(start, requestAgents('agents:loadSession', { ...start, sessionId: id }))
    }
    catch (error) {
      // A session that could not move to the folder is closed, too.
      await close()
      throw error
    }
  }

  async function create(start: CreateSessionRequest): Promise<ACPSessionInfo> {
    await close()
    latestUsage.value = null
    const info = await take(start, requestAgents('agents:createSession', start))
    heardUntil = 'nothing'
    await keepLastReply(info.id, '')
    return info
  }

  /** The session that knows what was said above a prompt, and as far as the agent can go back nothing else. */
  async function findFor(lineage: readonly MessageNode[], start: CreateSessionRequest): Promise<ACPSessionInfo> {
    const replies = lineage.filter(node => dataOfReply(node)?.agentId === start.agentId)
    const last = replies.at(-1)
    const own = sessionId.value
    // `forget` leaves an empty list, so that no earlier session is gone back to.
    const isFresh = !own && lastReplies && Object.keys(lastReplies).length === 0
    if (isFresh)
      return create(start)
    if (own && (!lastReplies?.[own] || lastReplies[own] === last?.id)) {
      try {
        return await load(own, start)
      }
      catch (error) {
        // Some agents keep no session in which nothing was said.
        if (isUnknown(error) && hasHeardNothing(own))
          return create(start)
        isSessionLost.value = isUnknown(error)
        throw error
      }
    }
    const ended = last && Object.entries(lastReplies ?? {}).find(([, replyId]) => replyId === last.id)?.[0]
    // Stopped and failed replies have no checkpoint, and of old ones the agent keeps only some.
    const checkpoints = replies.flatMap((reply) => {
      const id = dataOfReply(reply)?.checkpoint?.id
      return id ? [{ id, replyId: reply.id }] : []
    }).reverse()
    async function restore({ id, replyId }: typeof checkpoints[number]): Promise<ACPSessionInfo> {
      const info = await take(start, requestAgents('agents:restoreCheckpoint', { ...start, checkpointId: id, ...own && { sessionId: own } }))
      heardUntil = replyId
      await keepLastReply(info.id, replyId)
      return info
    }
    const ways = [
      ended && (() => load(ended, start)),
      ...checkpoints.map(checkpoint => () => restore(checkpoint)),
      // The current session also knows other branches, which is better than to know nothing.
      last && own && (() => load(own, start)),
    ]
    for (const way of ways) {
      try {
        if (way)
          return await way()
      }
      catch (error) {
        if (!isUnknown(error))
          throw error
        logWarn('[agentMode] The agent does not know an earlier session any more', error)
      }
    }
    return create(start)
  }

  /** After a stop, the next prompt waits until the session of the stopped one has begun; the user does not. */
  const inTurn = createOrder()

  async function openFor(lineage: readonly MessageNode[], start: CreateSessionRequest, signal: AbortSignal): Promise<ACPSessionInfo> {
    signal.throwIfAborted()
    const startId = generateId()
    // An agent that does not start would block the next prompt, too.
    const stopStart = () =>
      void requestAgents('agents:stopStart', { startId }).catch(error => logWarn('[agentMode] The start of an agent could not be stopped', error))
    signal.addEventListener('abort', stopStart)
    isCreatingSession.value = true
    try {
      return await findFor(lineage, { ...start, startId })
    }
    finally {
      isCreatingSession.value = false
      signal.removeEventListener('abort', stopStart)
    }
  }

  async function forget(): Promise<void> {
    await close()
    lastReplies = {}
    isSessionLost.value = false
    lastError.value = null
    latestUsage.value = null
    sessionId.value = null
    await keepOnSplit(splitId, { agentSessionId: null, extras: { agentModeLastReplies: {}, agentModeLatestUsage: null } })
  }

  /** Finds a session that was open before the page was loaded anew: its agent may still be at work. Answers what the agent has told since the given time. */
  async function takeUp(since?: number): Promise<ACPStreamUpdate[] | undefined> {
    const id = sessionId.value!
    const found = scope.active
      ? await requestAgents('agents:takeUpSession', { sessionId: id, since })
          .catch(error => void logWarn('[agentMode] An open session could not be found', error))
      : undefined
    // When the user has left the conversation meanwhile, its next store takes up the session.
    if (!found || !scope.active || currentSession.value || isCreatingSession.value || sessionId.value !== id)
      return undefined
    const { permissionRequests, told, ...info } = found
    isFound = true
    adopt(info, split?.workspacePath || undefined)
    // The page before this one has not answered these requests, and the agent waits.
    permissionRequests.forEach(listener.onPermission)
    return told
  }

  return {
    sessionId,
    currentSession,
    isCreatingSession,
    isSessionLost,
    lastError,
    fail,
    latestUsage,
    takeUsage,
    keepUsage: () => keepOnSplit(splitId, { extras: { agentModeLatestUsage: latestUsage.value } }),
    adopt,
    /** Takes over what a change has made of the session, which stays in its folder. */
    renew: (info: ACPSessionInfo) => adopt(info, openFolder),
    remember,
    takeUp,
    openFor: (...args: Parameters<typeof openFor>) => inTurn(() => openFor(...args)),
    load: (id: string, start: CreateSessionRequest) => inTurn(() => load(id, start)),
    /** Forgets the session: the next prompt begins another one. */
    forget: () => inTurn(forget),
    /** The next prompt loads the session anew, since it cannot change what was chosen for it. */
    outdate: () => void (isOutdated = true),
    isNew: () => heardUntil === 'nothing',
    /** What the session does not know of the messages above a prompt. */
    findUnheard: (lineage: readonly MessageNode[]) => heardUntil === 'all' ? [] : lineage.slice(lineage.findIndex(({ id }) => id === heardUntil) + 1),
    /** A prompt has told the session all that it did not know. */
    noteTold: () => void (heardUntil = 'all'),
    keepLastReply,
    lastReplyOf: (id: string) => lastReplies?.[id],
  }
}

export type SplitSession = ReturnType<typeof createSplitSession>
