import type { ActiveLineagePath, MessageNode } from '../../tree/messageNode.ts'
import { USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { excerptOfMarkdown } from '../../messages/content/excerptOfMarkdown.ts'
import { readableMarkdown } from '../../messages/content/messageTexts.ts'
import { isHiddenMessage } from '../../messages/useShownMessages.ts'
import { activeDescendants } from '../../tree/messageNode.ts'

const EXCERPT_LENGTH = 100

/** One message of the active branch. */
export interface MiniMapDot {
  node: MessageNode
  /** The message at which its branch begins, if others begin there, too. */
  fork?: MessageNode
}

/** What stands on the page: nothing that is hidden, and nothing above the folding marker. */
export function miniMapDots(root: MessageNode | null, path: ActiveLineagePath | null, foldingMarkerId: string | null): MiniMapDot[] {
  const branch = root ? [root, ...activeDescendants(root, path)] : []
  const firstShown = Math.max(1, branch.findIndex(({ id }) => id === foldingMarkerId))
  return branch.flatMap((node, index) => {
    const parent = branch[index - 1]
    return index < firstShown || isHiddenMessage(node) ? [] : [{ node, fork: parent && parent.children.length > 1 ? parent : undefined }]
  })
}

/** The beginning of a message on one line. */
export const excerptOf = (node: MessageNode): string => excerptOfMarkdown(readableMarkdown(node).slice(0, 4 * EXCERPT_LENGTH)).slice(0, EXCERPT_LENGTH)

/** What the branches that begin at one message are called: by their own names, else U1, A2 and the like. */
export function branchLabels({ children }: MessageNode): string[] {
  return children.map(({ role, extras }, index) => extras?.branchLabel || `${role === USER_ROLE ? 'U' : 'A'}${index + 1}`)
}
