/*
 * Lists the children of one message as branches and marks the one on the active path. The list is
 * computed from the split's tree and active lineage, so it follows changes to either.
 */
import type { ComputedRef } from 'vue'
import type { MessageNode } from '../../../tree/messageNode.ts'
import { computed } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'
import { stripSourceMarkersFromText } from '../../../citations/sourceMarkers.ts'
import { followedChild } from '../../../tree/messageNode.ts'
import { useMessageTree } from '../../../tree/useMessageTree.ts'
import { useMessage } from '../useParentMessage.ts'

/** One of several messages that follow the same one. */
export interface Branch { index: number, name: string, isCurrent: boolean, node: MessageNode }

export function useBranches(splitId: string, branchPointId: string): ComputedRef<Branch[]> {
  const { activeLineagePath } = useMessageTree(splitId)
  const branchPoint = useMessage(() => branchPointId, splitId)
  return computed(() => {
    // While the branch point is not found this is undefined, and the list is empty.
    const current = branchPoint.value && followedChild(branchPoint.value, activeLineagePath.value)
    // An empty label counts as none: the child at index 0 is then named with number 1.
    return branchPoint.value?.children.map((node, index) => ({
      index,
      name: node.extras?.branchLabel || t('branch.timeline.branchNumber', { n: index + 1 }),
      isCurrent: node.id === current?.id,
      node,
    })) ?? []
  })
}

export const textOfBranch = ({ node }: Branch): string => stripSourceMarkersFromText(textOfMessage(node), { isStreaming: node.extras?.isStreaming === true })
