import type { ActiveLineagePath, MessageNode } from './messageNode.ts'
import { followedChild } from './messageNode.ts'
import { walkTree } from './searchTree.ts'

/** What a deletion means for the messages that stay. */
interface DeletionPlan {
  /** Messages that lose their parent, by the nearest one above it that stays. */
  orphans: Map<MessageNode, MessageNode[]>
  /** Where the choices lead at the forks that are left. */
  path: ActiveLineagePath
}

const ageKey = ({ createdAt, id }: MessageNode) => `${createdAt} ${id}`

/** The order in which messages come back from the database. */
export const compareByAge = (a: MessageNode, b: MessageNode): number => ageKey(a) < ageKey(b) ? -1 : 1

function addTo(lists: Map<MessageNode, MessageNode[]>, parent: MessageNode, child: MessageNode): void {
  const list = lists.get(parent)
  if (list)
    list.push(child)
  else
    lists.set(parent, [child])
}

/** Choices are places among siblings, so each has to be found again once siblings leave or join. */
export function planDeletion(root: MessageNode, path: ActiveLineagePath | null, deletedIds: ReadonlySet<string>): DeletionPlan {
  const heirs = new Map<string, MessageNode>()
  const children = new Map<MessageNode, MessageNode[]>()
  const orphans = new Map<MessageNode, MessageNode[]>()
  for (const node of walkTree(root)) {
    const heir = heirs.get(node.id) ?? node
    for (const child of node.children) {
      if (deletedIds.has(child.id)) {
        heirs.set(child.id, heir)
        continue
      }
      addTo(children, heir, child)
      if (heir !== node)
        addTo(orphans, heir, child)
    }
  }

  const stays = ({ id }: MessageNode) => !deletedIds.has(id)
  /** The sibling that takes the place of the followed one. */
  const neighbourAt = (parent: MessageNode) =>
    parent.children.slice(parent.children.indexOf(followedChild(parent, path)!)).find(stays) ?? parent.children.findLast(stays)

  /** The followed message, or the next one below it that stays, else the closest one beside it. */
  function choiceAt(parent: MessageNode): MessageNode | undefined {
    const passed = [parent]
    let choice = followedChild(parent, path)
    for (; choice && !stays(choice); choice = followedChild(choice, path))
      passed.unshift(choice)
    return choice ?? passed.map(neighbourAt).find(Boolean)
  }

  const forks = [...children].filter(([, siblings]) => siblings.length > 1)
  return {
    orphans,
    path: Object.fromEntries(forks.map(([parent, siblings]) => [parent.id, Math.max(siblings.sort(compareByAge).indexOf(choiceAt(parent)!), 0)])),
  }
}
