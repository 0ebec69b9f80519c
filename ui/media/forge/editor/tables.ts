/*
 * Defines the nodes of tables, and an empty table to insert. The table library handles cells and
 * their selection, and knows the nodes by the role that the schema gives them. Cells hold inline
 * content only, so HTML with blocks in its cells is flattened while it is parsed.
 */
import { Node } from '@tiptap/core'
import { addRowAfter, goToNextCell, tableEditing } from '@tiptap/pm/tables'

const ROLES: Record<string, string> = { table: 'table', tableRow: 'row', tableHeader: 'header_cell', tableCell: 'cell' }

function span(name: 'colSpan' | 'rowSpan') {
  return {
    default: 1,
    // The DOM property is a number, and 1 where the attribute is missing. The node's own attribute
    // has the name in lower case.
    parseHTML: (element: HTMLElement) => (element as HTMLTableCellElement)[name],
    renderHTML: (attributes: Record<string, unknown>) => attributes[name.toLowerCase()] === 1 ? {} : { [name.toLowerCase()]: attributes[name.toLowerCase()] },
  }
}

const BLOCKS = 'p, div, ul, ol, li, blockquote, pre, h1, h2, h3, h4, h5, h6, table, tbody, tr, td, th'

/** Other programs write paragraphs into cells, each of which would end the table. */
function inOneLine(cell: HTMLElement): HTMLElement {
  if (!cell.querySelector(BLOCKS))
    return cell
  const line = cell.cloneNode(true) as HTMLElement
  // The found blocks are a fixed list, outer ones first: a list gives way to its items, which then
  // give way to their text. The blanks keep words apart, so that paragraphs "a" and "b" do not
  // become "ab".
  line.querySelectorAll(BLOCKS).forEach(block => block.replaceWith(' ', ...block.childNodes, ' '))
  return line
}

/** A cell has one line of text, as in markdown. */
function cell(name: string, tag: string) {
  return Node.create({
    name,
    content: 'inline*',
    isolating: true,
    addAttributes: () => ({ colspan: span('colSpan'), rowspan: span('rowSpan'), colwidth: { default: null, rendered: false }, align: { default: null } }),
    parseHTML: () => [{ tag, contentElement: node => inOneLine(node as HTMLElement) }],
    renderHTML: ({ HTMLAttributes }) => [tag, HTMLAttributes, 0],
  })
}

export const tables = [
  Node.create({
    name: 'table',
    group: 'block',
    content: 'tableRow+',
    isolating: true,
    extendNodeSchema: ({ name }) => name in ROLES ? { tableRole: ROLES[name] } : {},
    parseHTML: () => [{ tag: 'table' }],
    renderHTML: () => ['div', { class: 'md-table-scroll' }, ['table', ['tbody', 0]]],
    addKeyboardShortcuts() {
      // Reads the state anew at each call, so that Tab in the last cell can add a row and then
      // move into it. Outside a table the commands answer false, and the key is left to others.
      const run = (command: typeof addRowAfter) => command(this.editor.state, this.editor.view.dispatch)
      return {
        'Tab': () => run(goToNextCell(1)) || (run(addRowAfter) && run(goToNextCell(1))),
        'Shift-Tab': () => run(goToNextCell(-1)),
      }
    },
    addProseMirrorPlugins: () => [tableEditing()],
  }),
  Node.create({
    name: 'tableRow',
    content: '(tableCell | tableHeader)*',
    // A letter typed between two cells would make a new column.
    allowGapCursor: false,
    parseHTML: () => [{ tag: 'tr' }],
    renderHTML: () => ['tr', 0],
  }),
  cell('tableHeader', 'th'),
  cell('tableCell', 'td'),
]

/** Two columns with a head. */
export const EMPTY_TABLE = {
  type: 'table',
  content: ['tableHeader', 'tableCell', 'tableCell'].map(type => ({ type: 'tableRow', content: [{ type }, { type }] })),
}
