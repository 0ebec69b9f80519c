import { nextTick } from 'vue'
import { highlightMatch, removeHighlight, revealHighlight, scrollHighlightIntoView } from './highlightMatch.ts'
import { createSearchPattern } from './searchPattern.ts'

const MARKED_MS = 5000
const [DRAWING_MS, MOST_TURNS] = [50, 200]

/** Marks for a moment the text that led to a message, else the first of its words that is there. Who has scrolled on meanwhile is not called back. */
export async function markFoundText(messageId: string, text: string, touched: AbortSignal): Promise<void> {
  const message = document.getElementById(`message-${messageId}`)
  // Texts that are drawn later would push the found one away. A reply of thoughts or diffs alone stays marked as coming.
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
