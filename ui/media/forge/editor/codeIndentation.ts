import { Extension } from '@tiptap/core'

const INDENT = '    '

/** Tab indents code, or the selected lines, and Shift+Tab moves lines back. */
export const codeIndentation = Extension.create({
  name: 'codeIndentation',
  addKeyboardShortcuts() {
    const shift = (isBack: boolean): boolean => {
      const { selection: { $from, $to, empty }, tr } = this.editor.state
      if ($from.parent.type.name !== 'codeBlock' || !$from.sameParent($to))
        return false
      if (empty && !isBack) {
        tr.insertText(INDENT)
      }
      else {
        // A selected line end belongs to its line, not to the next one.
        const last = Math.max($from.parentOffset, $to.parentOffset - 1)
        const lines = [...$from.parent.textContent.matchAll(/^.+/gm)].filter(({ 0: line, index }) => index + line.length >= $from.parentOffset && index <= last)
        for (const { 0: line, index } of lines.reverse()) {
          const start = $from.start() + index
          isBack ? tr.delete(start, start + /^(?:\t| {0,4})/.exec(line)![0].length) : tr.insertText(INDENT, start)
        }
      }
      this.editor.view.dispatch(tr.scrollIntoView())
      return true
    }
    return { 'Tab': () => shift(false), 'Shift-Tab': () => shift(true) }
  },
})
