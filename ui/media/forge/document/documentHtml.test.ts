// @vitest-environment happy-dom
import { Editor } from '@tiptap/core'
import { expect, it, onTestFinished } from 'vitest'
import { forgeExtensions } from '../editor/forgeExtensions.ts'
import { documentToMarkdown, markdownToDocument, readPastedHtml } from './documentHtml.ts'

function edit(content: string): Editor {
  const editor = new Editor({ extensions: forgeExtensions(() => ''), content, injectCSS: false })
  onTestFinished(() => editor.destroy())
  return editor
}

it.each([
  ['a prompt with its lines, indentation and signs', true, 'if a*b > 2:\n  say(<div>, "$5")\n# C:\\*.txt \\d\n\n- one\n- **two**\n\n```js\na\\*b\n```'],
  ['links within a project', false, 'See [the guide](docs/guide.md).'],
  ['raised and lowered text', false, '10<sup>6</sup> litres of H<sub>2</sub>O'],
  ['a formula in a line of its own', false, 'So:\n\n$$\na^2\n$$\n\nEnd'],
])('gives back %s', async (_, isPrompt, markdown) => {
  const editor = edit(await markdownToDocument(markdown, { isPrompt }))
  expect((await documentToMarkdown(editor.getHTML(), isPrompt)).replaceAll(/^\* /gm, '- ')).toBe(markdown)
})

it('keeps the rows of a table from a word processor', async () => {
  const editor = edit(readPastedHtml('<table><tr><th><p>Shift</p></th><th><p>Start</p></th></tr><tr><td><p>early</p><p>late</p></td><td><ul><li>8:30</li></ul></td></tr></table>'))
  expect(await documentToMarkdown(editor.getHTML())).toBe('| Shift      | Start |\n| ---------- | ----- |\n| early late | 8:30  |')
})
