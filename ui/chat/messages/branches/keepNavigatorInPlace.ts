import { holdInPlace } from '../holdInPlace.ts'

/** Scrolls while another branch takes the place of a message, so that the arrows stay under the pointer. */
export function keepNavigatorInPlace(navigator: Element, nextMessageId: string): void {
  const message = navigator.closest('[id^="message-"]')
  const list = message?.closest('.overflow-y-thin')
  if (!message || !list)
    return
  const edge = list.getBoundingClientRect().bottom
  const place = Math.min(message.getBoundingClientRect().bottom, edge)

  function findPlace(): number | undefined {
    const bottom = document.getElementById(`message-${nextMessageId}`)?.getBoundingClientRect().bottom
    // If both messages end below the edge, the arrows stay at the edge.
    return bottom !== undefined && (place < edge || bottom < edge) ? bottom : undefined
  }
  holdInPlace(message, findPlace, place)
}
