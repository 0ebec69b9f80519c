import { isPageDark, showInLight } from './darkPage.ts'
import { makeReadable, SPECIAL, TYPED } from './makeReadable.ts'

/** Other programs drop rows without their table. */
const FRAMES = 'table, thead, tbody, tr, ol, ul'

const elementOf = (node: Node): Element | null => node instanceof Element ? node : node.parentElement

/** Takes whole formulas, and no paragraph or item of which nothing is selected: three clicks end at its beginning. */
function fitRange(range: Range): void {
  const formulaAt = (node: Node) => elementOf(node)?.closest('.katex')
  const [first, last] = [formulaAt(range.startContainer), formulaAt(range.endContainer)]
  if (first)
    range.setStartBefore(first)
  if (last)
    range.setEndAfter(last)
  while (range.endOffset === 0 && range.endContainer !== range.commonAncestorContainer)
    range.setEndBefore(range.endContainer)
}

/** With the mouse one begins to select behind the box of a task. Of a single task only the words are meant. */
function takeBox(range: Range): void {
  const itemAt = (node: Node) => elementOf(node)?.closest('li')
  const item = itemAt(range.startContainer)
  const box = item?.querySelector(':scope > input, :scope > p > input')
  if (!box || item === itemAt(range.endContainer))
    return
  const between = range.cloneRange()
  between.setStartAfter(box)
  between.setEnd(range.startContainer, range.startOffset)
  if (!between.toString().trim())
    range.setStartBefore(box)
}

/** With the mouse one begins to select behind an empty first cell, without which the row would move to the left. */
function takeEmptyCell(range: Range): void {
  const cell = elementOf(range.startContainer)?.closest('td, th')
  const before = cell?.previousElementSibling
  if (before?.matches(':first-child:empty') && !before.parentElement!.contains(range.endContainer))
    range.setStartBefore(before)
}

/** Copies a part of the page with the table, list or typed lines in which it stands. */
function copyRange(range: Range): Node {
  let copy: Node = range.cloneContents()
  const putInto = (frame: Node) => {
    frame.appendChild(copy)
    copy = frame
  }
  let around = elementOf(range.commonAncestorContainer)
  // Not the paragraph itself, which would make a line of its own of a few words.
  if (around?.closest(TYPED))
    putInto(Object.assign(document.createElement('span'), { className: 'plain-text' }))
  for (; around?.matches(FRAMES); around = around.parentElement)
    putInto(around.cloneNode())
  return copy
}

function selectedContent(selection: Selection): HTMLElement {
  const content = document.createElement('div')
  for (let index = 0; index < selection.rangeCount; index++) {
    const range = selection.getRangeAt(index).cloneRange()
    fitRange(range)
    takeBox(range)
    takeEmptyCell(range)
    content.append(copyRange(range))
    if (elementOf(range.commonAncestorContainer)?.closest('.is-prompt'))
      content.classList.add('is-prompt')
  }
  return content
}

/** The page draws the lines of tables, and its style stays behind. */
function drawTableLines(content: Element): void {
  content.querySelectorAll('table').forEach(table => table.style.borderCollapse = 'collapse')
  content.querySelectorAll<HTMLElement>('th, td').forEach(cell => Object.assign(cell.style, { borderBottom: '1px solid #bbb', padding: '5px 6px' }))
}

export function copySelectedText(event: ClipboardEvent): void {
  const selection = getSelection()
  if (!event.clipboardData || event.defaultPrevented || !selection || selection.isCollapsed || event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement)
    return
  const content = selectedContent(selection)
  if (!content.querySelector(SPECIAL)) {
    if (isPageDark())
      showInLight(selection.getRangeAt(0).commonAncestorContainer)
    return
  }
  makeReadable(content)
  // `innerText` has line breaks only where the element is laid out.
  content.classList.add('prose', 'copied-text', 'fixed', 'top-0', '-left-full')
  document.body.append(content)
  // eslint-disable-next-line unicorn/prefer-dom-node-text-content
  event.clipboardData.setData('text/plain', content.innerText)
  content.remove()
  drawTableLines(content)
  // Between messages stand buttons with icons, which a mail would show as empty boxes.
  content.querySelectorAll('button').forEach(button => button.textContent.trim() || button.remove())
  event.clipboardData.setData('text/html', content.innerHTML)
  event.preventDefault()
}
