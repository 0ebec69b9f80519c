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
    const next = document.getElementById(`message-${nextMessageId}`)
    // A message's text comes a moment later than its frame.
    if (!next?.querySelector('.message-actions') || next.querySelector('.prose:empty'))
      return undefined
    const { bottom } = next.getBoundingClientRect()
    // If both messages end below the edge, the arrows stay at the edge.
    return place < edge || bottom < edge ? bottom : undefined
  }
  holdInPlace(message, findPlace, place)
}
