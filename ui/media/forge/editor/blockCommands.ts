import type { Editor } from '@tiptap/core'
import type { Transaction } from '@tiptap/pm/state'
import type { MenuItem } from '#ui/kit/menus/menuItem.ts'
import { TextSelection } from '@tiptap/pm/state'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellError } from '#ui/core/notices/toast.ts'

/** Into the text at this place, or into the next text: the first letter would replace a selected picture or line. */
function setCaret(tr: Transaction, position: number): Transaction {
  const place = tr.doc.resolve(position)
  return tr.setSelection(TextSelection.between(place, place))
}

/** What is done to the block at a place of the document. */
export function buildForgeBlockMenu(editor: Editor, position: () => number): MenuItem[] {
  const block = () => ({ from: position(), node: editor.state.doc.nodeAt(position())! })

  /** Undo leads back to where the caret stood before the change. */
  function enterBlock(): void {
    const { view, state } = editor
    view.dispatch(setCaret(state.tr, position() + 1))
    view.focus()
  }
  function clearFormatting(): void {
    const { from, node } = block()
    const chain = editor.chain().setTextSelection({ from: from + 1, to: from + node.nodeSize - 1 }).unsetAllMarks()
    // A table keeps its cells.
    ;(node.type.name === 'table' ? chain : chain.clearNodes()).focus().run()
  }
  function copy(): void {
    editor.chain().setMeta('hideDragHandle', true).setNodeSelection(position()).focus(null, { scrollIntoView: false }).run()
    editor.view.focus()
    if (!document.execCommand('copy'))
      tellError(t('copiedToClipboard.error'))
  }
  function duplicate(): void {
    const { from, node } = block()
    enterBlock()
    editor.view.dispatch(editor.state.tr.insert(from + node.nodeSize, node).setMeta('hideDragHandle', true))
  }
  function remove(): void {
    const { from, node } = block()
    enterBlock()
    editor.view.dispatch(setCaret(editor.state.tr.delete(from, from + node.nodeSize), from).setMeta('hideDragHandle', true))
  }

  return [
    { label: t('forge.clearFormatting'), icon: 'tabler:clear-formatting', command: clearFormatting },
    { label: t('forge.copyBlock'), icon: 'tabler:copy', command: copy },
    { label: t('forge.duplicateBlock'), icon: 'tabler:copy-plus', command: duplicate },
    { separator: true },
    { label: t('forge.deleteBlock'), icon: 'tabler:trash', color: 'error', command: remove },
  ]
}

/** Begins a block with the menu of all kinds: in the one at this place when that is empty, else below it. */
export function insertBlock(editor: Editor, position: number): void {
  const node = editor.state.doc.nodeAt(position)
  if (!node)
    return
  const isEmpty = node.type.name === 'paragraph' && node.content.size === 0
  const start = isEmpty ? position : position + node.nodeSize
  const chain = editor.chain()
  ;(isEmpty ? chain.insertContentAt(start + 1, '/') : chain.insertContentAt(start, { type: 'paragraph', content: [{ type: 'text', text: '/' }] }))
    .focus(start + 2)
    .run()
}
