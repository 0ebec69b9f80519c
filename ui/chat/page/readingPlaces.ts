import { untilTouched } from '../messages/branches/scrollToMessage.ts'

interface Place {
  /** Element id of the first message that can be seen. */
  messageId: string
  /** Its distance from the list's upper edge. */
  top: number
}

const SETTLING_TIMES_MS = [0, 50, 150, 400]

/** By split, while it is not on screen. Who was at the end comes back to the end. */
const places = new Map<string, Place>()

const distanceOf = (message: Element, list: Element) => message.getBoundingClientRect().top - list.getBoundingClientRect().top

const messagesOf = (list: HTMLElement) => [...list.querySelectorAll('[id^="message-"]')]

/** Keeps where somebody reads in a split's list, until the split shows again. */
export function keepReadingPlace(splitId: string, list: HTMLElement | null, isAtEnd: boolean): void {
  places.delete(splitId)
  const edge = list?.getBoundingClientRect().top ?? 0
  const message = isAtEnd ? undefined : list && messagesOf(list).find(message => message.getBoundingClientRect().bottom > edge)
  if (list && message)
    places.set(splitId, { messageId: message.id, top: distanceOf(message, list) })
}

/** Goes back there. Answers whether there is such a place. */
export function returnToReadingPlace(splitId: string, list: HTMLElement): boolean {
  const place = places.get(splitId)
  const message = place && document.getElementById(place.messageId)
  // The messages may still come.
  if (!message)
    return false
  places.delete(splitId)
  const touched = untilTouched(list)
  const end = messagesOf(list).at(-1)
  // Whoever has asked something meanwhile reads the answer.
  const go = () => touched.aborted || messagesOf(list).at(-1) !== end || list.scrollBy({ top: distanceOf(message, list) - place.top, behavior: 'instant' })
  // The messages above take their real heights only once the list shows. Where there is room for one split, that may be later.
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
