// @vitest-environment happy-dom
import { Editor } from '@tiptap/core'
import { expect, it, onTestFinished } from 'vitest'
import { forgeExtensions } from './forgeExtensions.ts'

/** The document after these keys. A "|" marks the caret, and two the selected text. */
function press(marked: string, keys: string[]): string {
  // The bars are loaded as ordinary text and taken out again below, once their places are known.
  const editor = new Editor({ extensions: forgeExtensions(() => ''), content: marked, injectCSS: false })
  onTestFinished(() => editor.destroy())
  const ends: number[] = []
  // Each place is reduced by the number of bars before it, as those will be gone by then. In a
  // paragraph with "a|b|" the bars stand at 2 and 4 and are noted as 2 and 3, which is right for
  // "ab".
  editor.state.doc.descendants((node, position) => void [...node.text ?? ''].forEach((sign, index) => sign === '|' && ends.push(position + index - ends.length)))
  // This must run from first to last, because each noted place counts on the earlier bars being
  // deleted.
  for (const end of ends)
    editor.view.dispatch(editor.state.tr.delete(end, end + 1))
  editor.commands.setTextSelection({ from: ends[0]!, to: ends.at(-1)! })
  for (const name of keys) {
    const event = new KeyboardEvent('keydown', { key: name.replace('Shift+', ''), shiftKey: name.startsWith('Shift+') })
    // Handlers are asked in turn until one takes the key. No browser stands behind this call, so a
    // key that none of them takes changes nothing.
    editor.view.someProp('handleKeyDown', handle => handle(editor.view, event))
  }
  // Paragraph tags are dropped to keep the expected results short.
  return editor.getHTML().replaceAll(/<\/?p>/g, '')
}

/**
 * The first Enter adds an empty item, the second turns it into a paragraph between two lists, and
 * Backspace removes that again.
 */
const SPLIT = ['Enter', 'Enter', 'Backspace']

// Each row holds a name, the marked document, the keys and the expected result. In the row for
// Shift+Tab, a line with six spaces keeps two, and one with two loses both.
it.each([
  ['joins the halves of a list', '<ol><li>One|</li><li>Two</li></ol>', SPLIT, '<ol><li>One</li><li>Two</li></ol>'],
  ['joins an item to the one above', '<ol><li>One</li><li>|Two</li><li>Three</li></ol>', ['Backspace', 'Backspace'], '<ol><li>OneTwo</li><li>Three</li></ol>'],
  ['leaves two lists apart that were two', '<ol><li>One|</li></ol><ol><li>Two</li></ol>', SPLIT, '<ol><li>One</li></ol><ol><li>Two</li></ol>'],
  ['takes back a new line of an inner list', '<ol><li>One<ol><li>a|</li><li>b</li></ol></li><li>Two</li></ol>', ['Enter', 'Backspace'], '<ol><li>One<ol><li>a</li><li>b</li></ol></li><li>Two</li></ol>'],
  ['takes back a new line above an inner list', '<ol><li>One|<ol><li>a</li></ol></li><li>Two</li></ol>', ['Enter', 'Backspace'], '<ol><li>One<ol><li>a</li></ol></li><li>Two</li></ol>'],
  ['indents where the caret is', '<pre><code>a|b</code></pre>', ['Tab'], '<pre><code>a    b</code></pre>'],
  ['indents whole lines', '<pre><code>a\nb |c\n\nd|\ne</code></pre>', ['Tab'], '<pre><code>a\n    b c\n\n    d\ne</code></pre>'],
  ['leaves out the line in which nothing is selected', '<pre><code>|a\n|b</code></pre>', ['Tab'], '<pre><code>    a\nb</code></pre>'],
  ['takes back as much as there is', '<pre><code>      a |b\n  c|</code></pre>', ['Shift+Tab'], '<pre><code>  a b\nc</code></pre>'],
  ['takes no text into the code', '<pre><code>a|b</code></pre><p>c|d</p>', ['Tab'], '<pre><code>ab</code></pre>cd'],
  ['moves code within an item, and not the item', '<ol><li>One</li><li>Two<pre><code>|a</code></pre></li></ol>', ['Tab', 'Tab', 'Shift+Tab'], '<ol><li>One</li><li>Two<pre><code>    a</code></pre></li></ol>'],
])('%s', (_, document, keys, after) => {
  expect(press(document, keys)).toBe(after)
})
