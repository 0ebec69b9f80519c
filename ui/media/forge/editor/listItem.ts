import type { Command } from '@tiptap/core'
import { Node } from '@tiptap/core'
import { Plugin, Selection } from '@tiptap/pm/state'

const findBox = (item: HTMLElement) => item.querySelector<HTMLInputElement>(':scope > input[type=checkbox], :scope > p:first-child > input[type=checkbox]')

const SIGN_OF_ITEM = /(<li\b[^<>]*>\s*(?:<p\b[^<>]*>\s*)?)([☑☐])/g

/** Copied messages have signs in place of their boxes. Copied documents have boxes, so a sign there is text. */
function boxesOfSigns(html: string): string {
  return html.includes('data-pm-slice')
    ? html
    : html.replace(SIGN_OF_ITEM, (_, start: string, sign: string) => `${start}<input type="checkbox"${sign === '☑' ? ' checked' : ''}>`)
}

/** Joins a line that has split a list to the item above, and the halves with it. Only halves of one list share the object of their attributes: lists that were written as two stay two. */
const joinHalves: Command = ({ tr }) => {
  const { $from, empty } = tr.selection
  // Within an item, the editor makes such a line an item of the list.
  if (!empty || !$from.parent.isTextblock || $from.parentOffset > 0 || $from.node(-1).type.name === 'listItem')
    return false
  const [start, end] = [$from.before(), $from.after()]
  const [above, below] = [tr.doc.resolve(start).nodeBefore, tr.doc.resolve(end).nodeAfter]
  if (above?.firstChild?.type.name !== 'listItem' || above.attrs !== below?.attrs)
    return false
  const { $head } = Selection.near(tr.doc.resolve(start - 1), -1)
  // Text goes on in the item's text, but not in its code or table.
  if ($from.parent.content.size > 0 && ($head.parent.type !== $from.parent.type || $head.node(-1).type.name !== 'listItem'))
    return false
  tr.delete(start, end).join(start).insert($head.pos, $from.parent.content)
  tr.setSelection(Selection.near(tr.doc.resolve($head.pos), -1)).scrollIntoView()
  return true
}

/** Deletes an empty line. Moved out of its list, the line would take along what stands below. */
const deleteEmptyItem: Command = ({ tr, commands }) => {
  const { $from, empty } = tr.selection
  if (!empty || $from.parent.content.size > 0 || $from.node(-1).type.name !== 'listItem' || $from.index(-1) > 0)
    return false
  const [item, list, index] = [$from.node(-1), $from.node(-2), $from.index(-2)]
  const isDeleted = item.childCount > 1
    // A new line takes what stood below the text above, and gives it back.
    ? list.maybeChild(index - 1)?.childCount === 1
    // In an outer list, and at the end of an inner one, the line moves out.
    : $from.node(-3).type.name === 'listItem' && index < list.childCount - 1
  // Behind a table or a rule there is no text to go back to.
  return isDeleted && (commands.joinTextblockBackward() || commands.deleteNode('listItem'))
}

/** A line of a list. With a box it is a task. */
export const listItem = Node.create({
  name: 'listItem',
  content: 'paragraph block*',
  defining: true,
  addAttributes: () => ({
    /** For lists whose numbers leave some out. */
    value: { default: null, keepOnSplit: false },
    isTask: { default: false, rendered: false, parseHTML: element => findBox(element) !== null },
    // A new task after a finished one is not done.
    isDone: { default: false, rendered: false, keepOnSplit: false, parseHTML: element => findBox(element)?.hasAttribute('checked') ?? false },
  }),
  parseHTML: () => [{ tag: 'li' }],
  renderHTML: ({ node: { attrs }, HTMLAttributes }) => attrs.isTask
    ? ['li', { ...HTMLAttributes, class: 'task-list-item' }, ['input', { type: 'checkbox', checked: attrs.isDone ? '' : null }], ['div', 0]]
    : ['li', HTMLAttributes, 0],
  addKeyboardShortcuts() {
    return {
      'Enter': () => this.editor.commands.splitListItem(this.name),
      'Backspace': () => this.editor.commands.undoInputRule() || this.editor.commands.command(deleteEmptyItem) || this.editor.commands.command(joinHalves),
      'Tab': () => this.editor.commands.sinkListItem(this.name),
      'Shift-Tab': () => this.editor.commands.liftListItem(this.name),
      'Mod-Enter': () => {
        const { isTask, isDone } = this.editor.getAttributes(this.name)
        return isTask === true && this.editor.commands.updateAttributes(this.name, { isDone: !isDone })
      },
    }
  },
  addProseMirrorPlugins() {
    return [new Plugin({
      props: {
        transformPastedHTML: boxesOfSigns,
        handleDOMEvents: {
          click(view, { target }) {
            if (!view.editable || !(target instanceof HTMLInputElement) || !target.parentElement?.matches('.task-list-item'))
              return false
            const position = view.posAtDOM(target.parentElement, 0) - 1
            const node = view.state.doc.nodeAt(position)
            if (node?.type.name === 'listItem')
              view.dispatch(view.state.tr.setNodeMarkup(position, undefined, { ...node.attrs, isDone: !node.attrs.isDone }))
            return true
          },
        },
      },
    })]
  },
})
