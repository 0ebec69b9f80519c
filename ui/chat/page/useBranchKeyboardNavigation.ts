/*
 * Turns a bracket key pressed anywhere in the document into another active branch of one split.
 * The key handler first drops keys that belong to a field, a shortcut or another split, then
 * `move` finds the fork, stores the new child index in the active path and announces it. Each call
 * listens on the whole document, so the check for the attended split keeps one key press from
 * moving several splits.
 */
import type { MessageNode } from '../tree/messageNode.ts'
import { useEventListener } from '@vueuse/core'
import { isMacPlatform } from '#ui/core/desktop.ts'
import { spokenNews } from '#ui/core/notices/spokenNews.ts'
import { attendedSplit } from '../session/attendedSplit.ts'
import { activeDescendants, followedChild } from '../tree/messageNode.ts'
import { useMessageTree } from '../tree/useMessageTree.ts'

const isField = (target: EventTarget | null) => target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'))

/** "[" and "]" go to the previous and the next branch at the last fork on the way to the end. */
export function useBranchKeyboardNavigation(splitId: string): void {
  const { messageTree, activeLineagePath, setActiveLineagePathIndexForNode } = useMessageTree(splitId)

  function move(step: number): void {
    const root = messageTree.value
    const path = activeLineagePath.value
    const isFork = ({ children }: MessageNode) => children.length > 1
    // The root is searched as well, since the first fork may lie there.
    const fork = root && [root, ...activeDescendants(root, path)].findLast(isFork)
    if (!fork)
      return
    // Steps from the child that the path follows now. There is no wrapping: with three children,
    // going on from index 2 gives 3, where no child is, and nothing changes.
    const index = fork.children.indexOf(followedChild(fork, path)!) + step
    if (!fork.children[index])
      return
    setActiveLineagePathIndexForNode(fork.id, index)
    // Indexes count from 0, so the second of three branches is told as 2/3.
    spokenNews.value = `${index + 1}/${fork.children.length}`
  }

  useEventListener(document, 'keydown', (event: KeyboardEvent) => {
    const step = { '[': -1, ']': 1 }[event.key]
    // On a Mac many keyboards type the brackets with Option.
    const isOther = event.ctrlKey || event.metaKey || (event.altKey && !isMacPlatform)
    if (!step || attendedSplit()?.id !== splitId || isField(event.target) || isOther)
      return
    event.preventDefault()
    move(step)
  })
}
