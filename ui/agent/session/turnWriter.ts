import type { ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { Result } from '#ui/core/result.ts'
import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { AgentModeMessageData, AgentModeTurnEvent } from './turnEvents.ts'
import { reactive, toRaw } from 'vue'
import { storeForReply } from '#ui/chat/send/storeReply.ts'
import { streamingMessageIds } from '#ui/chat/send/streamingSplits.ts'
import { findNode } from '#ui/chat/tree/searchTree.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'
import { logError } from '#ui/core/log/log.ts'
import { onBeforeQuit } from '#ui/core/page/onBeforeQuit.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { createTurnCollector } from './collectTurnEvents.ts'
import { saveToolCalls } from './saveToolCalls.ts'
import { toStoredEvents, toToolCallRow } from './storedTurn.ts'

/** Agents tell up to 500 things a second. The screen follows at this pace. */
const SHOW_INTERVAL_MS = 40
const WRITE_INTERVAL_MS = 1000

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
  const tree = useMessageTree(splitId)
  // After the page is loaded anew, calls have the same ids, and replace those that are stored already.
  const collector = createTurnCollector(toolId => `${node.id}-${toolId}`)
  let arrived: ACPStreamUpdate[] = []
  let showTimer: ReturnType<typeof setTimeout> | undefined
  let writeTimer: ReturnType<typeof setTimeout> | undefined
  let lastWrite: Promise<unknown> = Promise.resolve()
  streamingMessageIds.add(node.id)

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

  function write(): Promise<unknown> {
    clearTimeout(writeTimer)
    writeTimer = undefined
    takeArrived()
    return lastWrite = lastWrite.then(async () => {
      await updateConversationTextMessage(node.id, { extras: { agentModeData: agentModeData() } })
      await writeCalls()
    })
  }

  const forgetQuitting = onBeforeQuit(write)

  return {
    record(update: ACPStreamUpdate): void {
      arrived.push(update)
      showTimer ??= setTimeout(takeArrived, SHOW_INTERVAL_MS)
      writeTimer ??= setTimeout(write, WRITE_INTERVAL_MS)
    },
    /** Stores the outcome; afterwards the message is a reply like any other. */
    async end({ status, errorMessage, endReason, endedAt = Date.now(), attachments = [] }: TurnOutcome): Promise<void> {
      takeArrived()
      clearTimeout(writeTimer)
      forgetQuitting()
      const events = collector.close(status === null, errorMessage)
      show(events)
      const extras: MessageExtras = {
        isStreaming: false,
        status,
        errorMessage: errorMessage ?? null,
        endReason: status ? null : endReason ?? (events.length > 0 ? null : 'empty'),
        agentModeData: { ...agentModeData(), durationMs: endedAt - startedAt },
      }
      const changes = { extras, ...attachments.length > 0 && { attachments } }
      // Looked up only now: the tree is built anew when its conversation is opened again.
      const found = findNode(node.id, toRaw(tree.messageTree.value))
      for (const target of found ? [node, reactive(found)] : [node])
        Object.assign(target, changes, { extras: { ...target.extras, ...extras } })
      streamingMessageIds.delete(node.id)
      await (lastWrite = lastWrite.then(() => storeForReply(node.id, async () => {
        const stored = await updateConversationTextMessage(node.id, changes)
        return stored.isErr ? stored : writeCalls()
      })))
    },
  }
}
