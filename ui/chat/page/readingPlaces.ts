import { untilTouched } from '../messages/branches/scrollToMessage.ts'

interface Place {
  /** Element id of the first message that can be seen. */
  messageId: string
  /** The message's distance from the list's upper edge. */
  top: number
}

const SETTLING_TIMES_MS = [0, 50, 150, 400]

/** For each split that is not on screen. A split that was at its end has none, and opens at the end. */
const places = new Map<string, Place>()

const distanceOf = (message: Element, list: Element) => message.getBoundingClientRect().top - list.getBoundingClientRect().top

const messagesOf = (list: HTMLElement) => [...list.querySelectorAll('[id^="message-"]')]

/** Keeps the place in a split's list where the user reads, until the split shows again. */
export function keepReadingPlace(splitId: string, list: HTMLElement | null, isAtEnd: boolean): void {
  places.delete(splitId)
  const edge = list?.getBoundingClientRect().top ?? 0
  const message = isAtEnd ? undefined : list && messagesOf(list).find(message => message.getBoundingClientRect().bottom > edge)
  if (list && message)
    places.set(splitId, { messageId: message.id, top: distanceOf(message, list) })
}

/** Scrolls back to the kept place. Answers whether there is one. */
export function returnToReadingPlace(splitId: string, list: HTMLElement): boolean {
  const place = places.get(splitId)
  const message = place && document.getElementById(place.messageId)
  // The message may still come.
  if (!message)
    return false
  places.delete(splitId)
  const touched = untilTouched(list)
  const end = messagesOf(list).at(-1)
  // After a new prompt the user wants to read the answer instead.
  const go = () => touched.aborted || messagesOf(list).at(-1) !== end || list.scrollBy({ top: distanceOf(message, list) - place.top, behavior: 'instant' })
  // The messages above take their real heights only once the list shows. Where only one split is shown, that may be later.
  const shown = new ResizeObserver(() => {
    if (!list.clientHeight)
      return
    shown.disconnect()
    SETTLING_TIMES_MS.forEach(time => setTimeout(go, time))
  })
  shown.observe(list)
  go()
  return true
}
