import { nextTick } from 'vue'
import { highlightMatch, removeHighlight, revealHighlight, scrollHighlightIntoView } from './highlightMatch.ts'
import { createSearchPattern } from './searchPattern.ts'

const MARKED_MS = 5000

/** Shows for a moment where a message has the text that led to it, else the first of its words that is there. */
export async function markFoundText(messageId: string, text: string): Promise<void> {
  const message = document.getElementById(`message-${messageId}`)
  const patterns = [text, ...text.split(/\s+/)].flatMap(piece => createSearchPattern(piece, { matchCase: false, wholeWords: false, regex: false }) ?? [])
  const marked = message && patterns.values().map(pattern => highlightMatch(message, pattern, 0)).find(Boolean)
  if (!marked)
    return
  setTimeout(removeHighlight, MARKED_MS, message)
  revealHighlight(marked)
  await nextTick()
  scrollHighlightIntoView(marked)
}
