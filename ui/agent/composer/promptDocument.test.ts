/*
 * Turns prompts into editor documents and compares them line by line as plain strings. Files make
 * the round trip from pill to text and back, and slash commands are tried at places where they
 * count and where they do not.
 */
import { expect, it } from 'vitest'
import { filePill, toPromptDocument } from './promptDocument.ts'

const isCommand = (name: string) => name === 'review'

/** What the editor shows of a text, with its pills in angle brackets. */
function shown(text: string) {
  return toPromptDocument(text, isCommand).content!.map(({ content = [] }) => content.map(({ text, attrs }) => text ?? `<${attrs!.kind} ${attrs!.label} ${attrs!.path}>`).join(''))
}

it.each([
  ['src/[id].vue', false, 'file [id].vue src/[id].vue'],
  ['docs/my notes (old).md', false, 'file my notes (old).md docs/my notes (old).md'],
  ['日本語/資料', true, 'folder 資料/ 日本語/資料'],
])('brings the file %s back from the stored prompt', (relativePath, isDirectory, pill) => {
  const { text } = filePill({ fileName: relativePath.split('/').at(-1)!, relativePath, isDirectory })
  expect(shown(`Read ${text}, then go on`)).toEqual([`Read <${pill}>, then go on`])
})

it.each([
  ['/review main\n\n/review', ['<command review null> main', '', '/review']],
  ['/usr/bin is full', ['/usr/bin is full']],
  [' /review', [' /review']],
  ['a\r\nb [link](c) [@x]', ['a', 'b [link](c) [@x]']],
  ['[@x](https://x.example)', ['[@x](https://x.example)']],
])('shows a command only where the agent takes it for one: %j', (text, lines) => {
  expect(shown(text)).toEqual(lines)
})
