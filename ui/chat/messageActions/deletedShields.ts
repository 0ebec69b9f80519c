import type { ContextShieldInfo } from '#ui/data/schema/selections.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { planDeletion } from '../tree/planDeletion.ts'
import { walkTree } from '../tree/searchTree.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'

interface DeletedShield {
  /** The message to which those below the shield move up. */
  heir: MessageNode
  shield: ContextShieldInfo
  /** Other branches begin at `heir`, too: a shield there would take messages from them. */
  isShared: boolean
}

/** The context shields among deleted messages that still hide something from those below them. */
export function findDeletedShields(
  root: MessageNode,
  orphans: ReadonlyMap<MessageNode, readonly MessageNode[]>,
  deletedIds: ReadonlySet<string>,
): DeletedShield[] {
  const deleted = new Map([...walkTree(root)].filter(({ id }) => deletedIds.has(id)).map(node => [node.id, node]))
  function shieldAbove({ branchParentId }: MessageNode): ContextShieldInfo | undefined {
    let node = deleted.get(branchParentId ?? '')
    while (node && !node.contextShieldInfo?.isEnabled)
      node = deleted.get(node.branchParentId ?? '')
    return node?.contextShieldInfo ?? undefined
  }
  return [...orphans].flatMap(([heir, moved]) => {
    const shields = new Set(moved.map(shieldAbove))
    const shield = [...shields].find(Boolean)
    if (!shield || heir === root || heir.contextShieldInfo?.isEnabled)
      return []
    return { heir, shield, isShared: shields.size > 1 || heir.children.some(({ id }) => !deletedIds.has(id)) }
  })
}

/** A warning for the question before a deletion, if context shields get lost. */
export function describeLostShields(splitId: string, ids: readonly string[]): string | undefined {
  const root = useMessageTree(splitId).messageTree.value
  const deletedIds = new Set(ids)
  const isAnyLost = root && findDeletedShields(root, planDeletion(root, null, deletedIds).orphans, deletedIds).some(({ isShared }) => isShared)
  return isAnyLost ? t('message.deleteShield') : undefined
}
