import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import { getMessageContentText } from '#ui/data/branches/messageContent.ts'

const LINE_HEIGHT = 24
const LINE_LENGTH = 72
const FRAME_HEIGHT = 64

const known = new Map<string, number>()

/** Keeps the place of a message for the next time its conversation is shown. */
export function rememberMessageHeight(id: string, height: number): void {
  if (height > 0)
    known.set(id, height)
}

export function estimatedMessageHeight({ content }: MessageNode): number {
  return FRAME_HEIGHT + LINE_HEIGHT * Math.ceil(getMessageContentText(content).length / LINE_LENGTH)
}

/** How high a message was, or about how high it will be. */
export const expectedMessageHeight = (node: MessageNode): number => known.get(node.id) ?? estimatedMessageHeight(node)
