import type { Element, Root } from 'hast'
import { toString } from 'hast-util-to-string'
import { SKIP, visit } from 'unist-util-visit'
import { addClass, hasClass } from './elementClasses.ts'

/** "docs/guide" leads nowhere from a conversation; a place in the same text has its "#". */
const LEADS_SOMEWHERE = /^(?:[a-z][a-z\d+.-]*:|\/\/|#)/i

/** What mail programs fill in, as "{{contact.EMAIL}}" and "*|EMAIL|*": not all of them know it as codes. */
const FIELD = /%7B%7B(?:[\w.]|%20)+%7D%7D|\*%7C[\w:]+%7C\*/g

/** Links open in a window of their own, or cannot be followed at all. */
export function linkToggleStep({ isEnabled }: { isEnabled: boolean }) {
  return (tree: Root): void => visit(tree, 'element', (link) => {
    const { properties } = link
    if (link.tagName !== 'a' || properties.href === undefined)
      return
    const address = String(properties.href ?? '').trim().replace(FIELD, decodeURIComponent)
    if (address)
      Object.assign(properties, { title: address, dataUrl: address, href: address })
    if (isEnabled && LEADS_SOMEWHERE.test(address)) {
      addClass(link, 'link-enabled')
      Object.assign(properties, { target: '_blank', rel: ['noopener', 'noreferrer'] })
      return
    }
    for (const name of ['href', 'target', 'rel'])
      delete properties[name]
    addClass(link, 'link-disabled')
  })
}

/** Letters. */
const MAX_SHORT_CELL = 16

/** A wide table scrolls by itself and leaves the text in place. */
export function tableScrollStep() {
  return (tree: Root): void => visit(tree, 'element', (table, index, parent) => {
    if (table.tagName !== 'table' || !parent || index === undefined)
      return
    if (parent.type === 'element' && hasClass(parent, 'md-table-scroll'))
      return
    const frame: Element = { type: 'element', tagName: 'div', properties: { className: ['md-table-scroll'] }, children: [table] }
    parent.children[index] = frame
    visit(table, 'element', (cell) => {
      if (/^t[dh]$/.test(cell.tagName) && toString(cell).length > MAX_SHORT_CELL)
        addClass(cell, 'long-cell')
    })
    return SKIP
  })
}
