import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type { Ref } from 'vue'
import type { PromptPill } from './promptDocument.ts'
import { Slice } from '@tiptap/pm/model'
import { useEditor } from '@tiptap/vue-3'
import { ref, watch } from 'vue'
import { useSettingsStore } from '#ui/data/settings/settingsStore.ts'
import { toPromptDocument } from './promptDocument.ts'
import { promptExtensions } from './promptExtensions.ts'
import { isVimNormalMode, vimMode } from './vimMode.ts'

interface PromptEditorOptions {
  text: Ref<string>
  attributes: Record<string, string>
  isCommand: (name: string) => boolean
  /** Answers whether the key is done with. Not asked while an input method composes. */
  onKey: (event: KeyboardEvent) => boolean
  onPaste: (event: ClipboardEvent) => unknown
}

/** Enough to see what is being written; a pasted line may be a million long. */
const LOOK_BACK = 300

const textOf = (doc: Node, from = 0, to = doc.content.size): string => doc.textBetween(from, to, '\n', ({ attrs }) => attrs.text as string)

/** Where a place in the text lies in the document. A place inside a pill counts as behind it. */
function positionOf(doc: Node, place: number): number {
  let left = place
  let position: number | undefined
  doc.forEach((line, start) => {
    if (position !== undefined)
      return
    const { length } = textOf(line)
    if (left > length) {
      left -= length + 1
      return
    }
    position = start + 1
    line.forEach((part) => {
      const size = part.isText ? part.nodeSize : (part.attrs.text as string).length
      if (left > 0)
        position! += part.isText ? Math.min(left, size) : 1
      left -= size
    })
  })
  return position ?? doc.content.size - 1
}

/** An editor whose only content is a text; a file or command in it shows as a pill. */
export function usePromptEditor({ text, attributes, isCommand, onKey, onPaste }: PromptEditorOptions) {
  const settings = useSettingsStore()
  let shown = text.value
  /** What stands before the caret in its line. A pill is the single character U+FFFC. */
  const textBeforeCaret = ref('')
  const isInFirstLine = ref(true)

  const editor = useEditor({
    extensions: [...promptExtensions, vimMode(() => settings.isVimModeEnabled)],
    content: toPromptDocument(shown, isCommand),
    injectCSS: false,
    editorProps: {
      attributes,
      clipboardTextSerializer: slice => slice.content.textBetween(0, slice.content.size, '\n', ({ attrs }) => attrs.text as string),
      handleKeyDown: (_, event) => onKey(event),
      // The split itself attaches what is dropped.
      handleDrop: (_, { dataTransfer, altKey }) => !altKey && dataTransfer?.types.some(type => type === 'Files' || type === 'text/uri-list') === true,
      handlePaste({ state }, event) {
        if (settings.isVimModeEnabled && isVimNormalMode(state))
          return true
        onPaste(event)
        const pasted = event.clipboardData?.getData('text/plain')
        if (!event.defaultPrevented && pasted)
          insert(pasted)
        return true
      },
    },
    onCreate({ editor }) {
      // Other components put texts at the caret, which they find here as in a plain field.
      Object.defineProperty(editor.view.dom, 'selectionStart', { get: () => textOf(editor.state.doc, 0, editor.state.selection.from).length })
      Object.assign(editor.view.dom, {
        setSelectionRange: (start: number) => editor.commands.setTextSelection(positionOf(editor.state.doc, start)),
        // The browser alone puts the caret in front of the text. The editor, which calls this with `preventScroll`, puts it back.
        focus(options?: FocusOptions) {
          HTMLElement.prototype.focus.call(editor.view.dom, options)
          if (!options?.preventScroll)
            editor.view.focus()
        },
      })
      editor.commands.setTextSelection(Number.MAX_SAFE_INTEGER)
    },
    onTransaction({ editor, transaction }) {
      if (transaction.docChanged)
        text.value = shown = textOf(editor.state.doc)
      look(editor)
    },
  })

  function look({ state: { selection: { $from, empty } } }: Editor): void {
    const { parent, parentOffset } = $from
    textBeforeCaret.value = empty ? parent.textBetween(Math.max(0, parentOffset - LOOK_BACK), parentOffset, null, '\uFFFC') : ''
    isInFirstLine.value = $from.index(0) === 0
  }

  /** The text is also changed elsewhere: by a prompt from the library, by filled variables, by a prompt that could not be sent. */
  function follow(): void {
    if (text.value !== shown && editor.value)
      editor.value.chain().setContent(toPromptDocument(text.value, isCommand)).setTextSelection(Number.MAX_SAFE_INTEGER).run()
  }
  watch([text, editor], follow, { flush: 'sync' })

  function insert(pasted: string): void {
    const { state, view, schema } = editor.value!
    const { content } = schema.nodeFromJSON(toPromptDocument(pasted, () => false))
    // The first and last pasted lines join those around them.
    view.dispatch(state.tr.replaceSelection(new Slice(content, 1, 1)).scrollIntoView())
  }

  return {
    editor,
    textBeforeCaret,
    isInFirstLine,
    focus: () => editor.value?.view.focus(),
    /** Puts a pill in the place of so many characters before the caret. */
    insertPill(pill: PromptPill, replaced: number): void {
      const { from } = editor.value!.state.selection
      editor.value!
        .chain()
        .insertContentAt({ from: from - replaced, to: from }, [{ type: 'pill', attrs: { ...pill } }, { type: 'text', text: ' ' }])
        .focus()
        .run()
    },
  }
}
