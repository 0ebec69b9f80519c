import { onOneLine } from '../tableText.ts'

/** A part of a form that only Acrobat shows. The reader of PDFs makes it like a part of a web page. */
export interface XfaPart {
  name: string
  value?: string
  attributes?: {
    class?: string[]
    style?: { display?: string, visibility?: string }
    type?: string
    value?: string
    textContent?: string
    checked?: boolean
    selected?: boolean
  }
  children?: (XfaPart | null)[]
}

const BOXES = ['radio', 'checkbox']
const LINES = ['p', 'br', 'li']

function textOf({ name, value, attributes = {}, children = [] }: XfaPart): string {
  const { class: classes = [], style } = attributes
  const parts = children.filter(part => part !== null)
  if (name === 'button' || style?.display === 'none' || style?.visibility === 'hidden')
    return ''
  if (name === 'select')
    return ` ${parts.filter(({ attributes }) => attributes?.selected).map(({ value }) => value).join(', ')} `
  if (name === 'input' && BOXES.includes(attributes.type ?? ''))
    return attributes.checked ? ' ☒ ' : ' ☐ '
  if (name === 'input' || name === 'textarea')
    return ` ${attributes.textContent ?? attributes.value ?? ''} `
  if (classes.includes('xfaRow'))
    return `${parts.map(part => onOneLine(textOf(part))).join('\t')}\n`
  const text = value ?? parts.map(textOf).join('')
  // The answer stays in the line of its caption.
  if (classes.some(name => name.startsWith('xfaCaption')))
    return onOneLine(text)
  return LINES.includes(name) || classes.includes('xfaField') || classes.includes('xfaDraw') ? `${text.trim()}\n` : text
}

/** The text of a page of such a form, with its answers. Tabs stay, so that the answers behind an empty cell keep their columns. */
export const readXfaForm = (page: XfaPart): string => textOf(page).replace(/ {2,}/g, ' ').replace(/^\s*\n/gm, '').trimEnd()
