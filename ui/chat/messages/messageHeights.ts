import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'

const LINE_HEIGHT = 24
const LINE_LENGTH = 72
const FRAME_HEIGHT = 64

const known = new Map<string, number>()

/** Keeps the place of a message for the next time its conversation is shown. */
export function rememberMessageHeight(id: string, height: number): void {
  if (height > 0)
    known.set(id, height)
}

function estimatedMessageHeight(message: MessageNode): number {
  const text = textOfMessage(message)
  let lines = 1
  for (let at = text.indexOf('\n'); at >= 0; at = text.indexOf('\n', at + 1))
    lines++
  // Full lines and short ones: blank lines stand for the space between blocks.
  return FRAME_HEIGHT + LINE_HEIGHT * Math.ceil(Math.max(lines * 0.8, lines / 2 + text.length / LINE_LENGTH))
}

/** How high a message was, or about how high it will be. */
export const expectedMessageHeight = (node: MessageNode): number => known.get(node.id) ?? estimatedMessageHeight(node)
