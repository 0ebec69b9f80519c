import type { ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { Result } from '#ui/core/result.ts'
import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { AgentModeMessageData, AgentModeTurnEvent } from './turnEvents.ts'
import { createGrowingReply } from '#ui/chat/send/growingReply.ts'
import { logError } from '#ui/core/log/log.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { createTurnCollector } from './collectTurnEvents.ts'
import { saveToolCalls } from './saveToolCalls.ts'
import { toStoredEvents, toToolCallRow } from './storedTurn.ts'

/** Agents tell up to 500 things a second. The screen follows at this pace. */
const SHOW_INTERVAL_MS = 40

export interface TurnOutcome {
  status: 'aborted' | 'error' | null
  errorMessage?: string
  /** Why the agent stopped before it was done. */
  endReason?: MessageExtras['endReason']
  /** When the turn ended, if that was before now. */
  endedAt?: number
  /** Files that the agent has sent. */
  attachments?: AttachmentReference[]
}

interface TurnWriterOptions {
  splitId: string
  /** The reply, which stands empty. */
  node: MessageNode
  show: (events: AgentModeTurnEvent[]) => void
  /** When the turn began, if the page was loaded anew since. */
  startedAt?: number
}

/** Grows an agent's reply: on screen soon, in the database about once a second. */
export function createTurnWriter({ splitId, node, show, startedAt = Date.now() }: TurnWriterOptions) {
  // After the page is loaded anew, calls have the same ids, and replace those that are stored already.
  const collector = createTurnCollector(toolId => `${node.id}-${toolId}`)
  let arrived: ACPStreamUpdate[] = []
  let showTimer: ReturnType<typeof setTimeout> | undefined

  function takeArrived(): void {
    clearTimeout(showTimer)
    showTimer = undefined
    if (arrived.length > 0)
      show(collector.apply(arrived))
    arrived = []
  }

  const agentModeData = (): AgentModeMessageData => ({ ...node.extras!.agentModeData as AgentModeMessageData, turnEvents: toStoredEvents(collector.events()) })

  async function writeCalls(): Promise<Result<unknown>> {
    const calls = collector.takeChangedCalls()
    const stored = await saveToolCalls(calls.map(event => toToolCallRow(node.id, event)))
    if (stored.isErr) {
      logError('[agentMode] Failed to save tool calls', stored.error)
      collector.putBackCalls(calls)
    }
    return stored
  }

  const reply = createGrowingReply({
    splitId,
    node,
    async write() {
      takeArrived()
      await updateConversationTextMessage(node.id, { extras: { agentModeData: agentModeData() } })
      await writeCalls()
    },
  })

  return {
    record(update: ACPStreamUpdate): void {
      arrived.push(update)
      showTimer ??= setTimeout(takeArrived, SHOW_INTERVAL_MS)
      reply.writeSoon()
    },
    /** Stores the outcome; afterwards the message is a reply like any other. */
    async end({ status, errorMessage, endReason, endedAt = Date.now(), attachments = [] }: TurnOutcome): Promise<void> {
      takeArrived()
      const events = collector.close(status === null, errorMessage)
      show(events)
      const extras: MessageExtras = {
        isStreaming: false,
        status,
        errorMessage: errorMessage ?? null,
        endReason: status ? null : endReason ?? (events.length > 0 ? null : 'empty'),
        agentModeData: { ...agentModeData(), durationMs: endedAt - startedAt },
      }
      await reply.end({ extras, ...attachments.length > 0 && { attachments } }, writeCalls)
    },
  }
}
