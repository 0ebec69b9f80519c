/**
 * A document for other programs, of which most show no boxes: done and open tasks have signs.
 * The editor makes tasks of these again, but only where nothing stands around the text of an item.
 */
export function copiedHtml(html: string): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  for (const item of body.querySelectorAll('.task-list-item')) {
    const box = item.querySelector(':scope > input')
    const text = item.querySelector(':scope > div')
    text?.firstElementChild?.prepend(box?.hasAttribute('checked') ? '☑ ' : '☐ ')
    text?.replaceWith(...text.childNodes)
    box?.remove()
  }
  return body.innerHTML
}
