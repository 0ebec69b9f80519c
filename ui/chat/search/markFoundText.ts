import { nextTick } from 'vue'
import { highlightMatch, removeHighlight, revealHighlight, scrollHighlightIntoView } from './highlightMatch.ts'
import { createSearchPattern } from './searchPattern.ts'

const MARKED_MS = 5000
const [DRAWING_MS, MOST_TURNS] = [50, 200]
/** A text shows after a second at the latest. One of blanks alone stays empty. */
const TURNS_UNTIL_TEXTS = 20

/** An agent's turn draws only those of its parts that have been near. */
async function drawPartWith(patterns: readonly RegExp[], message: Element): Promise<void> {
  const texts = [...message.querySelectorAll('.turn-part :is(.prose, .undrawn-text)')].filter(text => !text.closest('.reasoning-prose'))
  const found = patterns.values().map(pattern => texts.find(({ textContent }) => textContent.search(pattern) >= 0)).find(Boolean)
  const part = found?.closest('.turn-part')
  // The part above shows, too: if it took its true height later, the words would move.
  for (const near of [part?.previousElementSibling, part])
    near?.dispatchEvent(new Event('beforematch'))
  await nextTick()
}

/** Marks for a moment the text that led to a message, else the first of its words that is there, and scrolls to it unless the user has scrolled on. */
export async function markFoundText(messageId: string, text: string, touched: AbortSignal): Promise<void> {
  const message = document.getElementById(`message-${messageId}`)
  if (!message)
    return
  const patterns = [text, ...text.split(/\s+/)].flatMap(piece => createSearchPattern(piece, { matchCase: false, wholeWords: false, regex: false }) ?? [])
  await drawPartWith(patterns, message)
  const isThere = (selector: string) => message.parentElement!.querySelector(selector) !== null
  // Replies of thoughts or diffs alone stay marked as coming: they do not count.
  const isComing = (turns: number) => isThere('[data-coming]:has(.prose:not(pre))') || (turns < TURNS_UNTIL_TEXTS && isThere('.turn-part .prose:empty'))
  // Waits for texts that are still to be drawn and would push the found one away.
  for (let turns = 0; turns < MOST_TURNS && !touched.aborted && isComing(turns); turns++)
    await new Promise(resolve => setTimeout(resolve, DRAWING_MS))
  const marked = patterns.values().map(pattern => highlightMatch(message, pattern, 0)).find(Boolean)
  if (!marked)
    return
  // Another search may have marked something else there meanwhile.
  setTimeout(() => marked.isConnected && removeHighlight(message), MARKED_MS)
  revealHighlight(marked)
  await nextTick()
  if (!touched.aborted)
    scrollHighlightIntoView(marked)
}
