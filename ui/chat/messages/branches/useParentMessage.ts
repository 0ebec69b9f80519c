import type { ComputedRef } from 'vue'
import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { computed, reactive, toRaw } from 'vue'
import { findNode } from '#ui/chat/tree/searchTree.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'

/** The message that another one follows, or the root of its split. */
export function useParentMessage(node: () => MessageNode, splitId: string): ComputedRef<MessageNode | undefined> {
  const { messageTree } = useMessageTree(splitId)
  return computed(() => {
    const parentId = node().branchParentId
    // The search runs beside Vue: each message would otherwise hear of every change in the tree.
    const parent = parentId && messageTree.value ? findNode(parentId, toRaw(messageTree.value)) : undefined
    return parent ? reactive(parent) as MessageNode : undefined
  })
}
