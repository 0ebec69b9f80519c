import type { ComputedRef } from 'vue'
import type { MessageNode } from '../../tree/messageNode.ts'
import { computed, reactive, toRaw } from 'vue'
import { findNode } from '../../tree/searchTree.ts'
import { useMessageTree } from '../../tree/useMessageTree.ts'

/** A message by its id. `toRaw` hides the search from Vue, which would else repeat it at every change in the tree. */
export function useMessage(id: () => string | null, splitId: string): ComputedRef<MessageNode | undefined> {
  const { messageTree } = useMessageTree(splitId)
  return computed(() => {
    const wanted = id()
    const found = wanted && messageTree.value ? findNode(wanted, toRaw(messageTree.value)) : undefined
    return found ? reactive(found) as MessageNode : undefined
  })
}

/** The message that another one follows, or the root of its split. */
export function useParentMessage(node: () => MessageNode, splitId: string): ComputedRef<MessageNode | undefined> {
  return useMessage(() => node().branchParentId, splitId)
}
