import type { MessageRenderingAction } from '../messageActions/messageRenderingActions.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { computed } from 'vue'
import { activeDescendants } from '../tree/messageNode.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'

/** Whether a message was hidden on purpose, and can be shown again. The prompts by which the program asks a crew's members never are. */
export function isHiddenByUser({ extras, visibility }: Pick<MessageNode, 'extras' | 'visibility'>): boolean {
  return !extras?.hiddenFromCrewContext && (visibility === 'hidden' || visibility === 'isolatedContextHidden')
}

export const isHiddenMessage = (node: MessageNode): boolean => Boolean(node.extras?.hiddenFromCrewContext) || isHiddenByUser(node)

/** The action that shows a hidden message again. An isolated one stays isolated. */
export const showAgain = ({ visibility }: MessageNode): MessageRenderingAction => visibility === 'isolatedContextHidden' ? 'ISOLATE_CONTEXT' : 'UNHIDE'

/** The messages of a split's active branch that stand on the page. */
export function useShownMessages(splitId: string) {
  const { messageTree, activeLineagePath, foldingMarkerMessageId } = useMessageTree(splitId)
  const branch = computed(() => messageTree.value ? activeDescendants(messageTree.value, activeLineagePath.value) : [])
  /** Above the marker everything is folded away. */
  const foldedCount = computed(() => Math.max(0, branch.value.findIndex(({ id }) => id === foldingMarkerMessageId.value)))

  const messages = computed(() => branch.value.slice(foldedCount.value).filter(node => !isHiddenMessage(node)))
  /** A hidden message at the end of the branch. Any other has its way back on the message behind it. */
  const hiddenEnd = computed(() => branch.value.slice(-1).find(isHiddenByUser))

  return { branch, foldedCount, messages, hiddenEnd }
}
