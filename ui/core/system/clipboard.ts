import { t } from '../i18n/i18n.ts'
import { tellError } from '../notices/toast.ts'
import { keepCodesInCells, keepNumbersInCells, readPlainText } from '../texts/copiedNumbers.ts'

const COPIED_PROPERTIES = [
  'font-family',
  'font-size',
  'font-style',
  'font-weight',
  'line-height',
  'letter-spacing',
  'text-decoration',
  'text-decoration-line',
  'text-decoration-style',
  'margin-top',
  'margin-bottom',
  'padding-top',
  'padding-right',
  'padding-bottom',
  'padding-left',
  'list-style-type',
  'list-style-position',
  'list-style-image',
]
const MEANINGLESS = new Set(['', 'none', 'normal', 'initial', 'rgba(0, 0, 0, 0)'])
const TAG_STYLES: Record<string, [string, string]> = {
  STRONG: ['font-weight', 'bold'],
  B: ['font-weight', 'bold'],
  EM: ['font-style', 'italic'],
  I: ['font-style', 'italic'],
  U: ['text-decoration', 'underline'],
}

/** The style by which a word processor shows an element as the page does. The first value of a property wins. */
function inlineStyleOf(element: Element): string {
  const style = new Map<string, string>()
  const add = (property: string, value: string) => style.has(property) || style.set(property, value)

  if (TAG_STYLES[element.tagName])
    add(...TAG_STYLES[element.tagName]!)
  const computed = getComputedStyle(element)
  for (const property of COPIED_PROPERTIES) {
    const value = computed.getPropertyValue(property)
    const isEmptySpace = property.startsWith('padding') && value === '0px'
    if (!MEANINGLESS.has(value) && !isEmptySpace)
      add(property, value)
  }

  if (element.tagName === 'UL' || element.tagName === 'OL')
    add('padding-left', '1.5em')
  if (element.tagName === 'LI') {
    add('display', 'list-item')
    add('list-style-position', 'outside')
    add('list-style-type', element.parentElement?.tagName === 'OL' ? 'decimal' : 'disc')
  }
  style.set('color', 'inherit')
  style.set('background-color', 'transparent')
  return [...style].map(([property, value]) => `${property}: ${value};`).join(' ')
}

/** Some word processors drop words that have a reading above them. So the reading becomes text in brackets, which the canvas recognises by `data-reading`. A reading that is copied alone gets no brackets. */
export function writeReadings(element: Element | DocumentFragment): void {
  const { textContent } = element
  // From the last to the first: the bracket behind a reading must not count for the next one.
  for (const reading of [...element.querySelectorAll('rt')].reverse()) {
    if (reading.textContent !== textContent && reading.previousElementSibling?.localName !== 'rp') {
      reading.before(Object.assign(document.createElement('rp'), { textContent: '(' }))
      reading.after(Object.assign(document.createElement('rp'), { textContent: ')' }))
    }
  }
  for (const part of element.querySelectorAll('ruby, rt, rp')) {
    const text = document.createElement('span')
    text.dataset.reading = part.localName
    text.append(...part.childNodes)
    part.replaceWith(text)
  }
}

/** Browsers find out by themselves which way a text runs. Word processors must be told, and in a table by each cell. */
export function writeDirections(element: Element): void {
  const parts = [...element.querySelectorAll<HTMLElement>('[dir=auto], [dir] :is(table, td, th):not(.one-script)')].filter(part =>
    getComputedStyle(part).direction === 'rtl',
  )
  parts.forEach(part => part.dir = 'rtl')
}

/** Copies an element so that pasting into a letter or a mail keeps its look. Changes the element. */
export function copyRichHtml(element: HTMLElement): boolean {
  const selection = getSelection()
  if (!selection)
    return false
  keepNumbersInCells(element.querySelectorAll('td, th'))
  writeReadings(element)
  writeDirections(element)
  const clone = element.cloneNode(true) as HTMLElement
  const sources = [element, ...element.querySelectorAll('*')]
  const clones = [clone, ...clone.querySelectorAll('*')]
  clones.forEach((node, index) => {
    // Drawings have all their colours in their own styles.
    if (node instanceof SVGElement)
      return
    for (const attribute of ['class', 'style', 'color', 'bgcolor'])
      node.removeAttribute(attribute)
    // Word processors raise and lower only what has no style.
    if (!node.matches('sup, sub'))
      node.setAttribute('style', inlineStyleOf(sources[index]!))
  })
  keepCodesInCells(clone)
  // Safari copies only where something is selected.
  selection.selectAllChildren(element)
  const isCopied = copyTheOlderWay({ 'text/html': clone.outerHTML, 'text/plain': readPlainText(element) })
  selection.removeAllRanges()
  return isCopied
}

/** Answers whether the text lies in the clipboard now. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
    return true
  }
  catch {
    return copyTheOlderWay({ 'text/plain': text })
  }
}

/** Takes a text for each type. Works on pages without a secure address, and in browsers that refuse the newer way. Focus and selection stay. */
function copyTheOlderWay(texts: Record<string, string>): boolean {
  function putTexts(event: ClipboardEvent): void {
    event.preventDefault()
    // Else the listener for selected text would replace these.
    event.stopImmediatePropagation()
    for (const [type, text] of Object.entries(texts))
      event.clipboardData?.setData(type, text)
  }
  document.addEventListener('copy', putTexts, { capture: true })
  try {
    return document.execCommand('copy')
  }
  catch {
    return false
  }
  finally {
    document.removeEventListener('copy', putTexts, { capture: true })
  }
}

/** Copies, or tells that it was not possible. */
export async function copyOrTell(text: string): Promise<boolean> {
  const isCopied = await copyText(text)
  if (!isCopied)
    tellError(t('copiedToClipboard.error'))
  return isCopied
}
