import type { Node as DocumentNode } from '@tiptap/pm/model'
import { Fragment } from '@tiptap/pm/model'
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

const hasMark = (node: DocumentNode | null, ...names: string[]) => node?.marks.some(({ type: { name } }) => names.includes(name)) === true

/** Puts the readings above words in brackets, but for one that is copied alone. */
function bracketReadings(content: Fragment): Fragment {
  return Fragment.from(content.content.map((node, index) => {
    if (!node.isText)
      return node.copy(bracketReadings(node.content))
    if (!hasMark(node, 'rt') || content.childCount === 1)
      return node
    const signBeside = (place: number, sign: string) => hasMark(content.maybeChild(place), 'rt', 'rp') ? '' : sign
    return node.type.schema.text(signBeside(index - 1, '(') + node.text + signBeside(index + 1, ')'), node.marks)
  }))
}

/** Copied content as plain text. A word of a list or table is just that word. */
export function copiedText(copied: Fragment): string {
  const content = bracketReadings(copied)
  let count = 0
  // The end of a selection often lies in a paragraph of which nothing is copied.
  content.descendants(({ isTextblock, type, childCount }) => void (count += Number(isTextblock && (childCount > 0 || type.name !== 'paragraph'))))
  return count > 1 ? blocksText(content) : textIn(content)
}
