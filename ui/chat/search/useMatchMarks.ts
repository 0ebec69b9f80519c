import type { Ref } from 'vue'
import { promiseTimeout } from '@vueuse/core'
import { nextTick, onScopeDispose } from 'vue'
import { approachMessage, findDrawnMessage } from '../messages/branches/scrollToMessage.ts'
import { untilTouched } from '../messages/holdInPlace.ts'
import { HIGHLIGHT, highlightMatch, removeHighlight, revealHighlight, scrollHighlightIntoView } from './highlightMatch.ts'

const RETRY_MS = [60, 60, 60, 60]
const LATER_RETRY_MS = 140
const ATTEMPTS = 13
const SETTLING_MS = 50
const SETTLING_TURNS = 20

export interface Match {
  messageId: string
  /** Which one of the matches in the message. */
  occurrence: number
}

/** Marks the current match on the screen and keeps it in view. `mayMark` tells whether the expression may run on a drawn message, or calls `retry` once that is known. */
export function useMatchMarks(
  current: Readonly<Ref<Match | undefined>>,
  pattern: Readonly<Ref<RegExp | undefined>>,
  mayMark: (message: Element, id: string, retry: () => void) => boolean,
) {
  let highlightedId: string | undefined
  /** All marks of the current match: it may have several. */
  let marks: readonly Element[] = []
  /** How many matches were shown so far: only the latest is kept in view. */
  let shownMatches = 0
  let pending: ReturnType<typeof setTimeout> | undefined

  const elementOf = (id: string | undefined) => id ? document.getElementById(`message-${id}`) : null

  function mark(message: Element, { messageId, occurrence }: Match): HTMLElement | undefined {
    if (!mayMark(message, messageId, () => current.value?.messageId === highlightedId ? markAgain() : highlight()))
      return undefined
    const first = highlightMatch(message, pattern.value!, occurrence)
    marks = [...message.querySelectorAll(HIGHLIGHT)]
    return first
  }

  /** Marks the match again, without scrolling, when its text was rendered anew or got its colours. */
  function markAgain(): void {
    const message = elementOf(current.value?.messageId)
    if (message && pattern.value && !(marks.length > 0 && marks.every(piece => message.contains(piece))) && mark(message, current.value!))
      highlightedId = current.value!.messageId
  }
  const changes = new MutationObserver(markAgain)

  function clear(): void {
    clearTimeout(pending)
    changes.disconnect()
    removeHighlight(elementOf(highlightedId))
    highlightedId = undefined
  }

  /** Messages around the match take their real heights only now, and would push it out of sight. */
  async function keepInView(list: Element | null): Promise<void> {
    const own = ++shownMatches
    const touched = list && untilTouched(list)
    for (let turn = 0; turn < SETTLING_TURNS; turn++) {
      const [first] = marks
      if (own !== shownMatches || touched?.aborted)
        return
      if (first?.isConnected)
        scrollHighlightIntoView(first as HTMLElement)
      await promiseTimeout(SETTLING_MS)
    }
  }

  /** Marks the current match, in several attempts: a message far away is drawn only once the list has scrolled to it. */
  function highlight(attempt = 0): void {
    const target = current.value
    clearTimeout(pending)
    if (!target || !pattern.value || attempt >= ATTEMPTS)
      return
    if (attempt === 0 && target.messageId !== highlightedId)
      clear()
    // Scrolls again at each attempt, as messages that are drawn on the way move this one. While it is edited, it has no text.
    if (attempt === 0 ? !elementOf(target.messageId)?.querySelector('.prose') : !findDrawnMessage(target.messageId))
      approachMessage(target.messageId)
    pending = setTimeout(() => {
      const message = elementOf(target.messageId)
      const marked = message && mark(message, target)
      if (!marked)
        return highlight(attempt + 1)
      highlightedId = target.messageId
      changes.observe(message, { childList: true, subtree: true })
      revealHighlight(marked)
      void nextTick(() => keepInView(marked.closest('.overflow-y-thin')))
    }, RETRY_MS[attempt] ?? LATER_RETRY_MS)
  }

  onScopeDispose(clear)
  return { highlight, markAgain, clear }
}
