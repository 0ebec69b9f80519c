import { useSessionStorage } from '@vueuse/core'
import { holdInPlace } from '../messages/holdInPlace.ts'

interface Place {
  /** Element id of the first message that can be seen. */
  messageId: string
  /** The message's distance from the list's upper edge. */
  top: number
}

/** For each split that is not on screen. A split that was at its end has none, and opens at the end. Without `sync` nothing would be written any more when the page closes. */
const places = useSessionStorage('reading-places', new Map<string, Place>(), { flush: 'sync' })

const distanceOf = (message: Element, list: Element) => message.getBoundingClientRect().top - list.getBoundingClientRect().top

const messagesOf = (list: HTMLElement) => [...list.querySelectorAll('[id^="message-"]')]

/** Keeps the place in a split's list where the user reads, until the split shows again. */
export function keepReadingPlace(splitId: string, list: HTMLElement | null, isAtEnd: boolean): void {
  places.value.delete(splitId)
  const edge = list?.getBoundingClientRect().top ?? 0
  const message = isAtEnd ? undefined : list && messagesOf(list).find(message => message.getBoundingClientRect().bottom > edge)
  if (list && message)
    places.value.set(splitId, { messageId: message.id, top: distanceOf(message, list) })
}

/** Scrolls back to the kept place. Answers whether there is one. */
export function returnToReadingPlace(splitId: string, list: HTMLElement): boolean {
  const place = places.value.get(splitId)
  const message = place && document.getElementById(place.messageId)
  // The message may still come.
  if (!message)
    return false
  places.value.delete(splitId)
  holdInPlace(message, () => distanceOf(message, list), place.top)
  return true
}

/** Call this before another split takes the place of this one. Until it shows again, its lines may wrap anew. */
export function holdLine(list: HTMLElement): void {
  const line = [...list.querySelectorAll('.prose > *')].find(line => distanceOf(line, list) + line.clientHeight > 0)
  if (line)
    holdInPlace(line, () => line.isConnected ? distanceOf(line, list) : undefined)
}
