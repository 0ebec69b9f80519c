import { raise } from './raisedText.ts'

/** The number that the page shows before the item of a list. */
export type ItemNumber = [item: Element, number: number]

/** The whole text of a cell: other words beside the amount make it a text anyway. */
const NEGATIVE = /^−\s?\p{Sc}?[\d.,'’\s]*\d\s?[%\p{Sc}]?$/u

export const isNegative = (cell: Element): boolean => NEGATIVE.test(cell.textContent.trim())

/** Writes raised figures with signs of their own. The mark of a note stays a link. */
function writeRaised(raised: Element): void {
  const { textContent: text, previousSibling, firstElementChild: link } = raised
  // Cents are no link: in "2026.¹⁰" the number is that of a note.
  const written = raise(text, link ? '' : previousSibling?.textContent ?? '')
  if (written === text)
    return
  const place = link && raised.childNodes.length === 1 ? link : raised
  place.textContent = written
  raised.replaceWith(...raised.childNodes)
}

/** Programs for tables drop the look of a text: 10⁶ would be 106 there. "−5" with a typographic minus is a text for them, which sums leave out. */
export function keepNumbersInCells(cells: Iterable<Element>): void {
  for (const cell of cells) {
    cell.querySelectorAll('sup').forEach(writeRaised)
    if (!isNegative(cell))
      continue
    const texts = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT)
    while (texts.nextNode())
      texts.currentNode.nodeValue = texts.currentNode.nodeValue!.replace(/−\s?/, '-')
  }
}

/** "0420", "+4930123456", "12E05", "9-24", "1-1-1", "75-09-2" and numbers that are too long to be counted with. "3/26" is mostly a date. */
const CODE = /^(?:0\d+|\+\d{7,}|\d{2,}E\d+|\d{1,2}-\d{1,2}|\d(?:-\d){2,3}|\d{2,7}-\d\d-\d|\d{16,})$/

export const codesIn = (content: Element): Element[] => [...content.querySelectorAll('td, th')].filter(cell => CODE.test(cell.textContent.trim()))

/** Programs for tables make 420 of "0420", unless they are told that it is a text: Excel by the style, LibreOffice by the attribute. */
export function keepCodesInCells(content: Element): void {
  for (const cell of codesIn(content)) {
    cell.setAttribute('style', `mso-number-format:'\\@'; ${cell.getAttribute('style') ?? ''}`)
    cell.setAttribute('sdnum', '1033;0;@')
  }
}

export function numberOf(item: HTMLLIElement): number {
  let counted = 0
  let first = item
  for (; !first.hasAttribute('value') && first.previousElementSibling; counted++)
    first = first.previousElementSibling as HTMLLIElement
  return counted + (first.hasAttribute('value') ? first.value : (first.parentElement as HTMLOListElement).start)
}

const numbersIn = (element: Element): ItemNumber[] => Array.from(element.querySelectorAll<HTMLLIElement>('ol > li'), item => [item, numberOf(item)])

function writeNumber([item, number]: ItemNumber): void {
  const texts = document.createTreeWalker(item, NodeFilter.SHOW_TEXT)
  while (texts.nextNode() && !texts.currentNode.nodeValue!.trim());
  const first = texts.currentNode as ChildNode
  // Code may be meant for a terminal: the number stands in the line above.
  const place = first.parentElement!.closest('pre') ?? first
  place.before(`${number}. `)
}

/** What an element that is laid out says without any look. Raised figures and the numbers of items, which may be the days of dates, become text, and lines begin with plain blanks. Changes the element. */
export function readPlainText(element: HTMLElement, numbers = numbersIn(element)): string {
  element.querySelectorAll('sup').forEach(writeRaised)
  // Where an item begins with another list, its own number comes first.
  numbers.toReversed().forEach(writeNumber)
  // eslint-disable-next-line unicorn/prefer-dom-node-text-content
  return element.innerText.replace(/^\u{A0}+/gmu, indent => ' '.repeat(indent.length))
}
