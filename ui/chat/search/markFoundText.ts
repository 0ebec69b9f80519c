import { nextTick } from 'vue'
import { highlightMatch, removeHighlight, revealHighlight, scrollHighlightIntoView } from './highlightMatch.ts'
import { createSearchPattern } from './searchPattern.ts'

const MARKED_MS = 5000
const [DRAWING_MS, MOST_TURNS] = [50, 200]

/** Marks for a moment the text that led to a message, else the first of its words that is there, and scrolls to it unless the user has scrolled on. */
export async function markFoundText(messageId: string, text: string, touched: AbortSignal): Promise<void> {
  const message = document.getElementById(`message-${messageId}`)
  // Waits for texts that are still to be drawn and would push the found one away. Replies of thoughts or diffs alone stay marked as coming: they do not count.
  for (let turns = 0; turns < MOST_TURNS && !touched.aborted && message?.parentElement?.querySelector('[data-coming]:has(.prose:not(pre))'); turns++)
    await new Promise(resolve => setTimeout(resolve, DRAWING_MS))
  const marked = message && [text, ...text.split(/\s+/)].values().map((piece) => {
    const pattern = createSearchPattern(piece, { matchCase: false, wholeWords: false, regex: false })
    return pattern && highlightMatch(message, pattern, 0)
  }).find(Boolean)
  if (!marked)
    return
  // Another search may have marked something else there meanwhile.
  setTimeout(() => marked.isConnected && removeHighlight(message), MARKED_MS)
  revealHighlight(marked)
  await nextTick()
  if (!touched.aborted)
    scrollHighlightIntoView(marked)
}
