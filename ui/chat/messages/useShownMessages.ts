import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { computed } from 'vue'
import { activeDescendants } from '#ui/chat/tree/messageNode.ts'
import { useMessageTree } from '#ui/chat/tree/useMessageTree.ts'

export const isHiddenMessage = ({ visibility }: MessageNode): boolean => visibility === 'hidden' || visibility === 'isolatedContextHidden'

/** The messages of a split's active branch that stand on the page. */
export function useShownMessages(splitId: string) {
  const { messageTree, activeLineagePath, foldingMarkerMessageId } = useMessageTree(splitId)
  const branch = computed(() => messageTree.value ? activeDescendants(messageTree.value, activeLineagePath.value) : [])
  /** Up to the marker everything is folded away. */
  const foldedCount = computed(() => branch.value.findIndex(({ id }) => id === foldingMarkerMessageId.value) + 1)

  const messages = computed(() => branch.value.slice(foldedCount.value).filter(node => !isHiddenMessage(node)))
  /** The way back to a hidden message stands on the one behind it. The last has none. */
  const hiddenEnd = computed(() => branch.value.at(-1)?.visibility === 'hidden' ? branch.value.at(-1) : undefined)

  return { foldedCount, messages, hiddenEnd }
}
