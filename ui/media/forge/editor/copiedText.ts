import type { Node as DocumentNode, Fragment } from '@tiptap/pm/model'
import { plainTextOf } from './inlineParts.ts'

const textIn = (content: Fragment): string => content.textBetween(0, content.size, '\n\n', plainTextOf)

function rowText({ children }: DocumentNode): string {
  const cells = children.map(({ content }) => textIn(content))
  return cells.length > 1 ? cells.map(cell => cell.replaceAll('\n', ' ')).join('\t') : cells.join('')
}

/** Numbers stay out: a copied part of a list does not know where the list began. */
function signOf({ attrs, firstChild }: DocumentNode, list?: DocumentNode): string {
  if (!firstChild?.childCount)
    return ''
  if (attrs.isTask)
    return attrs.isDone ? '☑ ' : '☐ '
  return list?.type.name === 'bulletList' ? '- ' : ''
}

function blockText(block: DocumentNode, parent?: DocumentNode): string {
  if (block.isTextblock)
    return textIn(block.content)
  if (block.type.name === 'tableRow')
    return rowText(block)
  const text = blocksText(block.content, block)
  // An item that is copied from its inner list on has no line of its own.
  const hasLine = block.type.name === 'listItem' && block.firstChild?.isTextblock
  return hasLine ? signOf(block, parent) + text.replace(/\n(?!\n|$)/g, '\n  ') : text
}

/** Rows and items are lines, and an inner list begins right below the text of its item. */
function blocksText({ content }: Fragment, parent?: DocumentNode): string {
  const isLine = ({ type: { name } }: DocumentNode) => ['tableRow', 'listItem'].includes(name) || (parent?.type.name === 'listItem' && name.endsWith('List'))
  let text = ''
  for (const [index, block] of content.filter(({ isLeaf }) => !isLeaf).entries())
    text += (index === 0 ? '' : isLine(block) ? '\n' : '\n\n') + blockText(block, parent)
  return text
}

/** Copied content as plain text. A word of a list or table is just that word. */
export function copiedText(content: Fragment): string {
  let count = 0
  // The end of a selection often lies in a paragraph of which nothing is copied.
  content.descendants(({ isTextblock, type, childCount }) => void (count += Number(isTextblock && (childCount > 0 || type.name !== 'paragraph'))))
  return count > 1 ? blocksText(content) : textIn(content)
}
