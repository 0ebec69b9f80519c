const END_TOLERANCE = 24

/**
 * Keeps a user in place who reads a text that is replaced by a shorter diagram when the reply ends. Call
 * this before the change, and the function that it returns afterwards.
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
