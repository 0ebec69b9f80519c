import type { Node as DocumentNode, Fragment } from '@tiptap/pm/model'
import { plainTextOf } from './inlineParts.ts'
import { numberOfItem } from './itemNumbers.ts'

const textIn = (content: Fragment): string => content.textBetween(0, content.size, '\n\n', plainTextOf)

function rowText({ children }: DocumentNode): string {
  const cells = children.map(({ content }) => textIn(content))
  return cells.length > 1 ? cells.map(cell => cell.replaceAll('\n', ' ')).join('\t') : cells.join('')
}

function signOf({ attrs, firstChild }: DocumentNode, index: number, list?: DocumentNode): string {
  if (!firstChild?.childCount)
    return ''
  if (attrs.isTask)
    return attrs.isDone ? '☑ ' : '☐ '
  if (list?.type.name === 'orderedList')
    return `${numberOfItem(list, index)}. `
  return list ? '- ' : ''
}

function blockText(block: DocumentNode, index: number, parent?: DocumentNode): string {
  if (block.isTextblock)
    return textIn(block.content)
  if (block.type.name === 'tableRow')
    return rowText(block)
  const text = blocksText(block.content, block)
  // An item that is copied from its inner list on has no line of its own.
  if (block.type.name !== 'listItem' || !block.firstChild?.isTextblock)
    return text
  const sign = signOf(block, index, parent)
  return sign + text.replace(/\n(?!\n|$)/g, `\n${' '.repeat(sign.length || 2)}`)
}

/** Rows and items are lines, and an inner list begins right below the text of its item. */
function blocksText({ content }: Fragment, parent?: DocumentNode): string {
  const isLine = ({ type: { name } }: DocumentNode) => ['tableRow', 'listItem'].includes(name) || (parent?.type.name === 'listItem' && name.endsWith('List'))
  let text = ''
  for (const [index, block] of content.filter(({ isLeaf }) => !isLeaf).entries())
    text += (index === 0 ? '' : isLine(block) ? '\n' : '\n\n') + blockText(block, index, parent)
  return text
}

/** Copied content as plain text. A word of a list or table is just that word. */
export function copiedText(content: Fragment): string {
  let count = 0
  // The end of a selection often lies in a paragraph of which nothing is copied.
  content.descendants(({ isTextblock, type, childCount }) => void (count += Number(isTextblock && (childCount > 0 || type.name !== 'paragraph'))))
  return count > 1 ? blocksText(content) : textIn(content)
}
