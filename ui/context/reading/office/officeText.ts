import type { OfficeContentNode } from 'officeparser/slim'
import { raise } from '#ui/core/texts/raisedText.ts'
import { commentInText, noteInText, onOneLine } from '../tableText.ts'
import { nameFormulas } from './markup/formulaSigns.ts'
import { nameStruck, strike } from './struckText.ts'

/** Each value stays in its column, also beside cells that reach over several columns or rows. */
function textOfRow({ children = [] }: OfficeContentNode): string {
  const cells: string[] = []
  for (const cell of children)
    cells[(cell.type === 'cell' ? cell.metadata?.col : undefined) ?? cells.length] = onOneLine(textOfAll(cell.children))
  return `${Array.from(cells, cell => cell ?? '').join('\t').trimEnd()}\n`
}

const textsOf = (nodes: OfficeContentNode[]): string[] => nodes.map((node, index) => textOf(node, nodes[index - 1]?.text))

export const textOfAll = (nodes: OfficeContentNode[] = []): string => textsOf(nodes).join('')

export function textOfNote({ type, metadata, children }: OfficeContentNode): string {
  return type === 'comment' ? commentInText(textOfAll(children), metadata?.author) : noteInText(textOfAll(children))
}

function textOfRun({ text = '', formatting }: OfficeContentNode, before?: string): string {
  const shown = formatting?.superscript ? raise(text, before) : text
  return formatting?.strikethrough ? strike(shown) : shown
}

/** Paragraphs with a blank line between them, entries of lists and rows of tables with one line for each. */
function textOf(node: OfficeContentNode, before?: string): string {
  const { type, metadata, children, notes = [], comments = [] } = node
  if (type === 'row')
    return textOfRow(node)
  const said = [...notes, ...comments].map(textOfNote).join('')
  const text = (children?.length ? textOfAll(children) : node.text ?? '') + said
  switch (type) {
    case 'image': return said
    case 'break': return /^(?:textWrapping|carriageReturn|page|column)$/.test(metadata?.breakType ?? '') ? '\n' : ''
    case 'code': return metadata?.math ? `$${nameFormulas(text)}$` : `\n${text}\n\n`
    case 'list': {
      const { indentation = 0, marker, listType, itemIndex = 0 } = metadata ?? {}
      const shownMarker = marker ?? (listType === 'ordered' ? `${itemIndex + 1}.` : '-')
      return `${'  '.repeat(indentation)}${shownMarker && `${shownMarker} `}${text.trim()}\n`
    }
    case 'table': return `\n${text}\n`
    // Each page or slide has a number of its own; how many there are belongs to the text.
    case 'text': return metadata?.field === 'page' ? '' : `${textOfRun(node, before)}${said}`
    default: return `\n${text}\n\n`
  }
}

/** Longer paragraphs are no lines of a poem, a song or an address. */
const LONGEST_LINE = 80

/** The text of a document. Who ends each line with Enter leaves an empty one between verses: there, lines stand close together. */
export function textOfDocument(blocks: OfficeContentNode[]): string {
  const texts = textsOf(blocks)
  const isParagraph = (index: number) => blocks[index]?.type === 'paragraph'
  const isLine = (index: number) => isParagraph(index) && texts[index]!.trim() !== '' && texts[index]!.trim().length <= LONGEST_LINE
  const hasEmptyLines = texts.some((text, index) => isParagraph(index) && !text.trim() && isLine(index - 1) && isLine(index + 1))
  return texts.map((text, index) => hasEmptyLines && isLine(index) && isLine(index + 1) ? text.replace(/\n+$/, '') : text).join('')
}

export const tidy = (text: string, gap: string): string => nameStruck(text).replace(/\n{2,}/g, gap).trim()
