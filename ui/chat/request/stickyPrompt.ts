import type { MessageNode } from '../tree/messageNode.ts'
import { getMessageContentText } from '#ui/data/conversations/messageContent.ts'
import { isUserPrompt } from '../tree/messageNode.ts'

export const withStickyPrompt = (sticky: string, prompt: string): string => `<StickyPrompt>${sticky}</StickyPrompt>\n\n${prompt}`

/** What the user has asked. A pinned prompt says how to answer, and counts only where nothing else is said. */
export const withoutStickyPrompt = (prompt: string): string => prompt.replace(/^<StickyPrompt>[\s\S]*<\/StickyPrompt>\s*(?=\S)/, '')

/** A prompt that was sent with a pinned one is answered without what was said before. */
export function isAskedWithStickyPrompt(lineage: readonly MessageNode[]): boolean {
  const asked = lineage.findLast(isUserPrompt)
  return getMessageContentText(asked?.content).startsWith('<StickyPrompt>')
}
