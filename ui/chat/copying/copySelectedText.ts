import type { ItemNumber } from '#ui/core/texts/copiedNumbers.ts'
import { writeDirections, writeReadings } from '#ui/core/system/clipboard.ts'
import { codesIn, isNegative, keepCodesInCells, keepNumbersInCells, numberOf, readPlainText } from '#ui/core/texts/copiedNumbers.ts'
import { isPageDark, showInLight } from './darkPage.ts'
import { makeReadable, SPECIAL, TYPED } from './makeReadable.ts'

/** Other programs drop rows without their table. */
const FRAMES = 'table, thead, tbody, tr, ol, ul'

const FROM_RIGHT = /[\p{sc=Arabic}\p{sc=Hebrew}]/u

const elementOf = (node: Node): Element | null => node instanceof Element ? node : node.parentElement

/** Whether a range ends before the first word of its last element. Between the tags of paragraphs and items stand line ends. */
function endsAtBeginning({ endContainer, endOffset }: Range): boolean {
  return endOffset === 0
    || (endContainer instanceof Element && [...endContainer.childNodes].slice(0, endOffset).every(node => node instanceof Text && !node.data.trim()))
}

/** Takes whole formulas, and no paragraph or item of which nothing is selected: three clicks end at its beginning. */
function fitRange(range: Range): void {
  const formulaAt = (node: Node) => elementOf(node)?.closest('.katex-display, .math-error, .katex:not(.katex-display *)')
  const [first, last] = [formulaAt(range.startContainer), formulaAt(range.endContainer)]
  // The source of a formula that cannot be read is text, of which the user may take a part.
  if (first === last && first?.matches('.math-error'))
    return
  if (first)
    range.setStartBefore(first)
  if (last)
    range.setEndAfter(last)
  while (endsAtBeginning(range) && range.endContainer !== range.commonAncestorContainer)
    range.setEndBefore(range.endContainer)
}

/** Whether a range begins behind the first words of an element. */
function isCut(range: Range, element: Element): boolean {
  const before = range.cloneRange()
  before.setStart(element, 0)
  before.setEnd(range.startContainer, range.startOffset)
  return before.toString().trim() !== ''
}

/** With the mouse one begins to select behind the box of a task. Of a single task only the words are meant. */
function takeBox(range: Range): void {
  const itemAt = (node: Node) => elementOf(node)?.closest('li')
  const item = itemAt(range.startContainer)
  const box = item?.querySelector(':scope > input, :scope > p > input')
  if (box && item !== itemAt(range.endContainer) && !isCut(range, item!))
    range.setStartBefore(box)
}

/** With the mouse one begins to select behind an empty first cell, without which the row would move to the left. */
function takeEmptyCell(range: Range): void {
  const cell = elementOf(range.startContainer)?.closest('td, th')
  const before = cell?.previousElementSibling
  if (before?.matches(':first-child:empty') && !before.parentElement!.contains(range.endContainer))
    range.setStartBefore(before)
}

/** Finds the numbers that the page shows before copied items. Of a single item only the words are meant. */
function numberItems(range: Range, copy: DocumentFragment): ItemNumber[] {
  const copies = copy.querySelectorAll('li')
  const items = [...elementOf(range.commonAncestorContainer)?.querySelectorAll('li') ?? []].filter(item => range.intersectsNode(item))
  const isSingle = items.at(-1)?.textContent.trim() === range.toString().trim()
  return items.flatMap((item, index): ItemNumber[] => {
    // The program's own lists show no numbers.
    if (!item.matches('.prose ol > li'))
      return []
    const [number, copied] = [numberOf(item), copies[index]!]
    // Else a list that is copied from its third item on would begin with 1.
    if (item.previousElementSibling && !copied.previousElementSibling)
      copied.value = number
    return isSingle || isCut(range, item) ? [] : [[copied, number]]
  })
}

/** Puts a copied part of the page into the table, list or typed lines in which it stands. */
function frame(copy: Node, range: Range): Node {
  const putInto = (around: Node) => {
    around.appendChild(copy)
    copy = around
  }
  let around = elementOf(range.commonAncestorContainer)
  // Not the paragraph itself, which would make a line of its own of a few words.
  if (around?.closest(TYPED))
    putInto(Object.assign(document.createElement('span'), { className: 'plain-text' }))
  for (; around?.matches(FRAMES); around = around.parentElement)
    putInto(around.cloneNode())
  return copy
}

function selectedContent(selection: Selection): { content: HTMLElement, numbers: ItemNumber[] } {
  const content = document.createElement('div')
  const numbers: ItemNumber[] = []
  for (let index = 0; index < selection.rangeCount; index++) {
    const range = selection.getRangeAt(index).cloneRange()
    fitRange(range)
    takeBox(range)
    takeEmptyCell(range)
    const copy = range.cloneContents()
    numbers.push(...numberItems(range, copy))
    content.append(frame(copy, range))
    if (elementOf(range.commonAncestorContainer)?.closest('.is-prompt'))
      content.classList.add('is-prompt')
  }
  return { content, numbers }
}

/** What the page hides, such as buttons between messages and folded thoughts, would be shown in a mail. */
function removeHidden(content: Element): void {
  content.querySelectorAll('.collapsing-tag-details:not([open]) > :not(summary)').forEach(thought => thought.remove())
  content.querySelectorAll('.select-none').forEach(badge => badge.remove())
  const hidden = [...content.querySelectorAll(':not(svg *)')].filter(element => getComputedStyle(element).display === 'none')
  hidden.forEach(element => element.remove())
}

/** The page draws the lines of tables, and its style stays behind. */
function drawTableLines(content: Element): void {
  content.querySelectorAll('table').forEach(table => table.style.borderCollapse = 'collapse')
  content.querySelectorAll<HTMLElement>('th, td').forEach(cell => Object.assign(cell.style, { borderBottom: '1px solid #bbb', padding: '5px 6px' }))
}

/**
 * Browsers copy the width of the page's lines along, and in a mail they would be as narrow. So selected texts have none
 * until the page is drawn again. Each keeps its height meanwhile: else a chat that stands at its end would jump up.
 */
function takeOffWidth(range: Range): void {
  const texts = [...document.querySelectorAll<HTMLElement>('.prose')].filter(text => range.intersectsNode(text))
  const heights = texts.map(({ offsetHeight }) => `${offsetHeight}px`)
  // Browsers copy styles of elements along, too, but no animations.
  const changes = texts.map((text, index) => text.animate({ '--container-reading': 'none', 'minHeight': heights[index]! }, { fill: 'forwards' }))
  requestAnimationFrame(() => changes.forEach(change => change.cancel()))
}

export function copySelectedText(event: ClipboardEvent): void {
  const selection = getSelection()
  const isInField = event.target instanceof HTMLInputElement || event.target instanceof HTMLTextAreaElement
  if (!event.clipboardData || event.defaultPrevented || !selection || selection.isCollapsed || isInField)
    return
  const { content, numbers } = selectedContent(selection)
  const range = selection.getRangeAt(0)
  const around = range.commonAncestorContainer
  const cells = elementOf(around)?.closest('td, th') ? [content] : [...content.querySelectorAll('td, th')]
  const hasNumbers = numbers.length > 0 || cells.some(isNegative) || codesIn(content).length > 0
  if (!hasNumbers && !content.querySelector(SPECIAL) && !FROM_RIGHT.test(content.textContent)) {
    takeOffWidth(range)
    if (isPageDark())
      showInLight(around)
    return
  }
  makeReadable(content)
  writeReadings(content)
  keepNumbersInCells(cells)
  // `innerText` has line breaks only where the element is laid out.
  content.classList.add('prose', 'copied-text', 'fixed', 'top-0', '-left-full')
  document.body.append(content)
  removeHidden(content)
  writeDirections(content)
  const html = content.cloneNode(true) as HTMLElement
  event.clipboardData.setData('text/plain', readPlainText(content, numbers))
  content.remove()
  drawTableLines(html)
  // Between messages stand buttons with icons, which a mail would show as empty boxes.
  html.querySelectorAll('button').forEach(button => button.textContent.trim() || button.remove())
  keepCodesInCells(html)
  event.clipboardData.setData('text/html', html.innerHTML)
  event.preventDefault()
}
