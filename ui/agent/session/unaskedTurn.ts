import type { ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import type { SplitSession } from './splitSession.ts'
import type { TurnAnswer } from './turnBeginnings.ts'
import type { AgentModeTurnEvent } from './turnEvents.ts'
import { watch } from 'vue'
import { isOpenCall } from './collectTurnEvents.ts'

/** No agent is at work for so long without a word or a call that runs. */
const SILENCE_MS = 60_000
/** OpenCode does nothing by itself, but may send the last piece of an answer just after the turn. */
const OPENCODE_SILENCE_MS = 3000
/** After this time a turn is given up that does not stop. */
const STOP_LIMIT_MS = 3000

/** Whether an update shows that the agent is at work. */
export function isWork(update: ACPStreamUpdate): boolean {
  return update.type === 'tool_call' || update.type === 'thought'
    || (update.type === 'agent_message'
      && (update.content.trim() !== '' || update.contentBlocks?.some(block => (block as { type?: string }).type !== 'text') === true))
}

interface UnaskedTurn {
  session: SplitSession
  sessionId: string
  /** The turn answers a prompt that an earlier page has sent. */
  isPrompted?: boolean
  events: () => readonly AgentModeTurnEvent[]
  signal: AbortSignal
}

/** A turn that no prompt of this page has begun has no answer that tells its end. After a prompt of an earlier page the desktop process tells it. Else Claude's turn ends when it tells the cost, and that of other agents with a long silence. */
export function followUnaskedTurn({ session, sessionId, isPrompted = false, events, signal }: UnaskedTurn) {
  const ended = Promise.withResolvers<{ stopReason: string | null }>()
  const end = () => ended.resolve({ stopReason: signal.aborted ? 'cancelled' : 'end_turn' })
  const silence = session.currentSession.value?.agentId === 'opencode' ? OPENCODE_SILENCE_MS : SILENCE_MS
  let heardAt = Date.now()

  async function work(): Promise<TurnAnswer> {
    const stopWatching = watch(() => session.currentSession.value?.id, id => id !== sessionId && end(), { immediate: true })
    const clock = setInterval(() => !isPrompted && Date.now() - heardAt > silence && !events().some(isOpenCall) && end(), 1000)
    const giveUp = () => void setTimeout(end, STOP_LIMIT_MS)
    if (signal.aborted)
      giveUp()
    signal.addEventListener('abort', giveUp)
    try {
      return { ...await ended.promise, endedAt: heardAt }
    }
    finally {
      stopWatching()
      clearInterval(clock)
    }
  }

  function hear(update: ACPStreamUpdate): void {
    heardAt = update.timestamp
    if (update.type === 'turn_end')
      update.errorMessage === undefined ? ended.resolve(update) : ended.reject(new Error(update.errorMessage))
    else if (!isPrompted && update.type === 'usage' && update.usage.cost !== null)
      end()
  }

  return { work, hear }
}
