import type { MessageRenderingAction } from '../messageActions/messageRenderingActions.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { computed } from 'vue'
import { activeDescendants } from '../tree/messageNode.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'

export const isHiddenMessage = ({ visibility }: MessageNode): boolean => visibility === 'hidden' || visibility === 'isolatedContextHidden'

/** What brings a hidden message back. One that other replies do not draw on stays so. */
export const showAgain = ({ visibility }: MessageNode): MessageRenderingAction => visibility === 'isolatedContextHidden' ? 'ISOLATE_CONTEXT' : 'UNHIDE'

/** The messages of a split's active branch that stand on the page. */
export function useShownMessages(splitId: string) {
  const { messageTree, activeLineagePath, foldingMarkerMessageId } = useMessageTree(splitId)
  const branch = computed(() => messageTree.value ? activeDescendants(messageTree.value, activeLineagePath.value) : [])
  /** Above the marker everything is folded away. */
  const foldedCount = computed(() => Math.max(0, branch.value.findIndex(({ id }) => id === foldingMarkerMessageId.value)))

  const messages = computed(() => branch.value.slice(foldedCount.value).filter(node => !isHiddenMessage(node)))
  /** The way back to a hidden message stands on the one behind it. The last has none. */
  const hiddenEnd = computed(() => branch.value.slice(-1).find(isHiddenMessage))

  return { branch, foldedCount, messages, hiddenEnd }
}
