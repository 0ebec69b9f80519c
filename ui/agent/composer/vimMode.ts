/*
 * Connects the vim keys to the prompt's editor. Each key press turns the document into plain text
 * and the selection into an offset, asks the key reader for a step, and sends the result back as
 * one transaction with edit, caret and mode. The mode lives in the plugin's state and changes only
 * through transactions; the unfinished command and the kept text live in the key reader, one for
 * each extension. In insert mode only Escape is handled here, the rest is left to the editor.
 */
import type { Node } from '@tiptap/pm/model'
import type { EditorState, Transaction } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import type { VimEdit, VimMode } from './vimKeys.ts'
import { Extension } from '@tiptap/core'
import { redo, undo } from '@tiptap/pm/history'
import { Slice } from '@tiptap/pm/model'
import { Plugin, PluginKey, TextSelection } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { createVimKeys } from './vimKeys.ts'
import './vimMode.css'

/**
 * Used twice: to read the mode from the editor's state, and to label the transactions that set it.
 */
const key = new PluginKey<VimMode>('vimMode')

/**
 * A node without content of its own, such as an inline pill, becomes one sign, because it also
 * takes one position in the editor. Otherwise offsets and positions would drift apart.
 */
const textOf = (doc: Node, end = doc.content.size): string => doc.textBetween(0, end, '\n', '\uFFFC')
/** The editor counts a position before and after each line, which the text does not have. */
const positionOf = (text: string, place: number): number => place + 1 + (text.slice(0, place).match(/\n/g)?.length ?? 0)

function edit({ tr, doc, schema }: EditorState, { from, to, insert }: VimEdit): Transaction {
  const text = textOf(doc)
  // One paragraph for each line. An empty line gets no text node, since the schema refuses empty
  // ones.
  const lines = schema.nodes.doc!.create(null, insert.split('\n').map(line => schema.nodes.paragraph!.create(null, line ? schema.text(line) : null)))
  // The slice is open at both ends, so its first and last paragraph join the lines around them,
  // and a lone "\n" splits a line in two. In "one\ntwo", place 4 becomes position 6: one for the
  // first line's opening, one more for the break.
  return tr.replace(positionOf(text, from), positionOf(text, to), insert ? new Slice(lines.content, 1, 1) : Slice.empty)
}

/** The block on which the next key acts. */
function cursor({ doc, selection: { from, $from } }: EditorState): DecorationSet {
  // At a line's end there is no letter to colour, so an element is drawn there instead.
  const isAtEnd = $from.parentOffset === $from.parent.content.size
  const letter = isAtEnd ? '' : String.fromCodePoint(doc.textBetween(from, Math.min(from + 2, $from.end()), null, '\uFFFC').codePointAt(0)!)
  return DecorationSet.create(doc, [isAtEnd
    ? Decoration.widget(from, () => Object.assign(document.createElement('span'), { className: 'vim-cursor vim-cursor-widget' }))
    : Decoration.inline(from, from + letter.length, { class: 'vim-cursor' })])
}

/** Steers the prompt without leaving the letters, for those who are used to it. */
export function vimMode(isOn: () => boolean): Extension {
  const keys = createVimKeys()

  function press(view: EditorView, event: KeyboardEvent): boolean {
    const { state } = view
    const isNormal = key.getState(state) === 'normal'
    const text = textOf(state.doc)
    // Of a selected range, the start counts as the caret.
    const caret = textOf(state.doc, state.selection.from).length
    const setMode = (mode: VimMode, tr = state.tr) => tr.setMeta(key, mode)
    const putCaret = (tr: Transaction, place: number, mode: VimMode) => {
      // Read from the transaction, not the state: after an edit, the step's caret counts in the
      // new text.
      const now = textOf(tr.doc)
      return tr.setSelection(TextSelection.create(tr.doc, positionOf(now, mode === 'normal' ? keys.rest(now, place) : place)))
    }
    if (event.key === 'Escape') {
      keys.reset()
      // Leaving insert mode moves the caret one place back, but not over a break into the line
      // before.
      if (!isNormal)
        view.dispatch(putCaret(setMode('normal'), text[caret - 1] === '\n' ? caret : Math.max(caret - 1, 0), 'normal'))
      return true
    }
    if (!isNormal || event.altKey || event.metaKey || (event.ctrlKey && event.key !== 'r'))
      return false
    const pressed = { Backspace: 'h', Delete: 'x', Enter: 'j' }[event.key] ?? event.key
    // Counts whole letters, so that one of two places passes, while names such as "ArrowLeft" or
    // "Shift" go on to the editor.
    if ([...pressed].length !== 1)
      return false
    if (event.ctrlKey)
      return redo(view.state, view.dispatch)
    const step = keys.press(pressed, text, caret)
    // Undo gives false when nothing is left to undo; the key still counts as handled.
    if (step.history)
      return undo(view.state, view.dispatch) || true
    const mode = step.mode ?? 'normal'
    // The mode is set even if it stays the same. A set mode comes before the rule for an emptied
    // field, so "dd" on the only line remains in normal mode.
    const tr = setMode(mode, step.edit ? edit(state, step.edit) : state.tr)
    view.dispatch((step.caret === undefined ? tr : putCaret(tr, step.caret, mode)).scrollIntoView())
    return true
  }

  return Extension.create({
    name: 'vimMode',
    // Handles Enter, Backspace and Escape before the plain editor does.
    priority: 1000,
    addProseMirrorPlugins: () => [new Plugin<VimMode>({
      key,
      state: {
        init: (_, { doc }) => doc.textContent ? 'normal' : 'insert',
        // An emptied field is in insert mode: after sending a prompt, the user writes the next one.
        apply: (tr, mode) => tr.getMeta(key) ?? (tr.docChanged && tr.doc.content.size === 2 ? 'insert' : mode),
      },
      props: {
        // Asks at every event whether the keys are on, so they can be switched without building
        // the editor anew.
        handleKeyDown: (view, event) => isOn() && press(view, event),
        // Stops text that arrives by another way than a handled key press.
        handleTextInput: ({ state }) => isOn() && key.getState(state) === 'normal',
        attributes: (state): Record<string, string> => isOn() ? { 'vim-active': 'true', 'mode': key.getState(state)! } : {},
        decorations: state => isOn() && key.getState(state) === 'normal' ? cursor(state) : null,
      },
    })],
  })
}

/** In normal mode nothing is typed into the text, nor pasted. */
export const isVimNormalMode = (state: EditorState): boolean => key.getState(state) === 'normal'
