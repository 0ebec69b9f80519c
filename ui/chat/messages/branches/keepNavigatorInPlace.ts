const SETTLING_TIME = 600

/** Scrolls while another branch takes the place of a message, so that the arrows stay under the pointer. */
export function keepNavigatorInPlace(navigator: Element, nextMessageId: string): void {
  const message = navigator.closest('[id^="message-"]')
  const list = message?.closest('.overflow-y-thin')
  if (!message || !list)
    return
  const edge = list.getBoundingClientRect().bottom
  const place = Math.min(message.getBoundingClientRect().bottom, edge)

  function align(): void {
    const next = document.getElementById(`message-${nextMessageId}`)
    // A message's text comes a moment later than its frame.
    if (!next?.querySelector('.message-actions') || next.querySelector('.prose:empty'))
      return
    const { bottom } = next.getBoundingClientRect()
    // If both messages end below the edge, the arrows stay at the edge.
    if (place < edge || bottom < edge)
      list!.scrollTop += bottom - place
  }

  const ended = new AbortController()
  const observer = new ResizeObserver(align)
  const end = () => {
    observer.disconnect()
    ended.abort()
  }
  observer.observe(list.firstElementChild!)
  list.addEventListener('wheel', end, { passive: true, signal: ended.signal })
  setTimeout(end, SETTLING_TIME)
}
