/*
 * Checks which files of a paste count as attachments and which lines of a drop count as links.
 * Plain objects stand in for the browser's DataTransfer, with only the members that the functions
 * read.
 */
import { expect, it } from 'vitest'
import { filesOfPaste, linksOfDrop } from './useFileHandover.ts'

const file = (name: string, type: string) => new File(['x'], name, { type })
const [picture, document] = [file('a.png', 'image/png'), file('a.pdf', 'application/pdf')]

// The address alone would let the picture through, as in the second case; the table in the markup
// turns it into a cell's text, so the count is 0.
it.each([
  ['copied files', ['Files'], '', [picture, document], 2],
  ['a picture of a web page, which brings its markup along', ['text/plain', 'text/html', 'Files'], 'https://a.example/a.png', [picture], 1],
  ['formatted text, to which a word processor adds a file', ['text/html', 'Files'], '', [document], 0],
  ['cells, to which a spreadsheet adds their picture', ['text/plain', 'text/html', 'Files'], 'Parrots\t5', [picture], 0],
  ['a cell with an address', ['text/plain', 'text/html', 'Files'], 'https://a.example', [picture], 0, '<table><tr><td>https://a.example</td></tr></table>'],
  ['text', ['text/plain'], 'Parrots', [], 0],
])('takes from %s what is meant as a file', (_, types, text, files, count, html = '') => {
  // An array can pass for a FileList because filesOfPaste only spreads it.
  expect(filesOfPaste({ types, files: files as unknown as FileList, getData: type => type === 'text/html' ? html : text })).toHaveLength(count)
})

it('takes only web addresses from what is dropped', () => {
  expect(linksOfDrop({ getData: () => '# a comment\r\nhttps://a.example/b\r\nfile:///etc/passwd\r\njavascript:alert(1)' })).toEqual(['https://a.example/b'])
})
