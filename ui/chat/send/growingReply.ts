import type { Result } from '#ui/core/result.ts'
import type { MessageExtras } from '#ui/data/schema/messageExtras.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { MessageChanges } from '../tree/useMessageTree.ts'
import { reactive, toRaw } from 'vue'
import { createOrder } from '#shared/createOrder.ts'
import { clearWaitingMessage } from '#ui/core/conversations/waitingMessages.ts'
import { onBeforeQuit } from '#ui/core/page/onBeforeQuit.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { findNode } from '../tree/searchTree.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'
import { storeForReply } from './storeForReply.ts'
import { streamingMessageIds } from './streamingSplits.ts'

/** What has arrived is safe after this time at most. A row for every word would keep the database busy. */
const WRITE_INTERVAL_MS = 1000

interface GrowingReplyOptions {
  splitId: string
  /** The reply, which stands ready. */
  node: MessageNode
  /** Stores what has arrived. */
  write: () => unknown
}

/** A reply from its first word until its outcome is stored, whoever writes it: a model or an agent. */
export function createGrowingReply({ splitId, node, write }: GrowingReplyOptions) {
  const tree = useMessageTree(splitId)
  const inOrder = createOrder()
  let timer: ReturnType<typeof setTimeout> | undefined
  streamingMessageIds.add(node.id)

  /** Looked up each time: the tree is built anew when its conversation is opened again while the reply goes on. */
  function shownNode(): MessageNode {
    const found = findNode(node.id, toRaw(tree.messageTree.value))
    return found ? reactive(found) : node
  }

  function writeNow(): Promise<unknown> {
    clearTimeout(timer)
    timer = undefined
    return inOrder(write)
  }
  const forgetQuitting = onBeforeQuit(writeNow)

  return {
    shownNode,
    /** Writes something else of the reply, after all that is being written. */
    inOrder,
    writeSoon: () => void (timer ??= setTimeout(writeNow, WRITE_INTERVAL_MS)),
    /** Stores the outcome; afterwards the message is a reply like any other. `storeCalls` belongs to it: what a full disk refuses is tried again as one. */
    async end(changes: MessageChanges & { extras: MessageExtras }, storeCalls?: () => Promise<Result<unknown>>): Promise<void> {
      clearTimeout(timer)
      forgetQuitting()
      clearWaitingMessage(node.id)
      const target = shownNode()
      Object.assign(target, changes, { extras: { ...target.extras, ...changes.extras } })
      streamingMessageIds.delete(node.id)
      await inOrder(() => storeForReply(node.id, async () => {
        const stored = await updateConversationTextMessage(node.id, changes)
        return stored.isErr || !storeCalls ? stored : storeCalls()
      }))
    },
  }
}
