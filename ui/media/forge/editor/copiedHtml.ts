import type { CitedSource } from '#ui/chat/citations/citedSources.ts'
import { isFromRight, runsFromRight } from '#ui/core/texts/textDirection.ts'

/** Unlike `textContent`, this keeps the words of neighbouring cells and items apart. */
const textOf = ({ childNodes, textContent }: Node): string => childNodes.length > 0 ? [...childNodes].map(textOf).join(' ') : textContent ?? ''

/** Tells other programs which blocks are read from the right. Word processors must be told by each table and cell, too. */
export function tellDirections(parent: HTMLElement | DocumentFragment, isTextFromRight = isFromRight(textOf(parent))): void {
  for (const block of parent.children) {
    if (block.tagName !== 'PRE' && runsFromRight(textOf(block), isTextFromRight))
      [block, ...block.querySelectorAll('table, td, th')].forEach(part => part.setAttribute('dir', 'rtl'))
  }
}

/**
 * A document for other programs, of which most show no boxes: done and open tasks have signs.
 * The editor makes tasks of these again, but only where nothing stands around the text of an item. Below it stands a list of the cited sources.
 */
export function copiedHtml(html: string, sources: readonly CitedSource[] = []): string {
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  body.querySelectorAll('[data-forge-writer]').forEach(writer => writer.remove())
  for (const item of body.querySelectorAll('.task-list-item')) {
    const box = item.querySelector(':scope > input')
    const text = item.querySelector(':scope > div')
    text?.firstElementChild?.prepend(box?.hasAttribute('checked') ? '☑ ' : '☐ ')
    text?.replaceWith(...text.childNodes)
    box?.remove()
  }
  const list = document.createElement('ul')
  for (const { number, label, target } of sources) {
    const item = document.createElement('li')
    item.append(`[${number}] `, Object.assign(document.createElement('a'), { href: target, textContent: label }))
    list.append(item)
  }
  if (sources.length > 0)
    body.append(list)
  tellDirections(body)
  return body.innerHTML
}
