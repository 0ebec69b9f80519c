const END_TOLERANCE = 24

/**
 * A diagram takes the place of its longer text when a reply ends. Who was reading there then finds it, not what stands far below.
 * Call before the change, and the answer after it.
 */
export function holdReadingPlace(text: HTMLElement | null): () => void {
  const list = text?.closest('.overflow-y-thin')
  if (!list || list.scrollHeight - list.clientHeight - list.scrollTop <= END_TOLERANCE)
    return () => {}
  const edge = list.getBoundingClientRect().top
  const read = [...text!.children].find(block => block.getBoundingClientRect().bottom > edge)
  return () => {
    const place = read?.getBoundingClientRect()
    if (place && place.bottom < edge)
      list.scrollBy(0, place.top - edge)
  }
}
