import { t } from './i18n/i18n.ts'
import { tellError } from './toast.ts'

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
  'margin-right',
  'margin-bottom',
  'margin-left',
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
  const hasMargin = () => [...style.keys()].some(property => property.startsWith('margin'))

  if (TAG_STYLES[element.tagName])
    add(...TAG_STYLES[element.tagName]!)
  const computed = getComputedStyle(element)
  for (const property of COPIED_PROPERTIES) {
    const value = computed.getPropertyValue(property)
    const isEmptySpace = /^(?:margin|padding)/.test(property) && (value === '0px' || value === '0')
    if (!MEANINGLESS.has(value) && !isEmptySpace)
      add(property, value)
  }

  if (element.tagName === 'UL' || element.tagName === 'OL') {
    add('padding-left', '1.5em')
    if (!hasMargin())
      add('margin', '0 0 0.75em 0')
  }
  if (element.tagName === 'LI') {
    add('display', 'list-item')
    add('list-style-position', 'outside')
    add('list-style-type', element.parentElement?.tagName === 'OL' ? 'decimal' : 'disc')
    if (!hasMargin())
      add('margin', '0.25em 0')
  }
  if (element.tagName === 'P' && !hasMargin())
    add('margin', '0 0 0.75em 0')
  style.set('color', 'inherit')
  style.set('background-color', 'transparent')
  return [...style].map(([property, value]) => `${property}: ${value};`).join(' ')
}

/** Copies an element so that pasting into a letter or a mail keeps its look. */
export async function copyRichHtml(element: HTMLElement): Promise<boolean> {
  const selection = globalThis.getSelection?.()
  if (!selection)
    return false
  const container = document.createElement('div')
  try {
    const clone = element.cloneNode(true) as HTMLElement
    const sources = [element, ...element.querySelectorAll('*')]
    const clones = [clone, ...clone.querySelectorAll('*')]
    clones.forEach((node, index) => {
      for (const attribute of ['class', 'style', 'color', 'bgcolor'])
        node.removeAttribute(attribute)
      node.setAttribute('style', inlineStyleOf(sources[index]!))
    })
    container.style.position = 'fixed'
    container.style.left = '-9999px'
    container.append(clone)
    document.body.append(container)
    selection.selectAllChildren(clone)
    return document.execCommand('copy')
  }
  catch {
    return false
  }
  finally {
    selection.removeAllRanges()
    container.remove()
  }
}

/** Answers whether the text lies in the clipboard now. */
export async function copyText(text: string): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
    return true
  }
  catch {
    return copyTheOlderWay(text)
  }
}

/** For pages without a secure address, and browsers that refuse the newer way. Focus and selection stay. */
function copyTheOlderWay(text: string): boolean {
  function putText(event: ClipboardEvent): void {
    event.preventDefault()
    // Else the listener for selected text would replace this text.
    event.stopImmediatePropagation()
    event.clipboardData?.setData('text/plain', text)
  }
  document.addEventListener('copy', putText, { capture: true })
  try {
    return document.execCommand('copy')
  }
  catch {
    return false
  }
  finally {
    document.removeEventListener('copy', putText, { capture: true })
  }
}

/** Copies, or tells that it was not possible. */
export async function copyOrTell(text: string): Promise<boolean> {
  const isCopied = await copyText(text)
  if (!isCopied)
    tellError(t('copiedToClipboard.error'))
  return isCopied
}
