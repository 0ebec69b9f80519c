// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { codePiecesOf } from './codePieces.ts'

// With 265 letters a line, 37 lines make 9,805 and a 38th would make 10,070, above the limit of
// 10,000, so pieces start at 37 and 74.
it.each([
  ['short code as it is', Array.from({ length: 100 }).fill('a'), [0]],
  ['many lines', Array.from({ length: 250 }).fill('a'), [0, 100, 200]],
  ['long lines sooner', Array.from({ length: 90 }, () => 'a'.repeat(265)), [0, 37, 74]],
  ['a line that is too long for itself', ['a', 'b'.repeat(30_000), 'c'], [0, 1, 2]],
])('divides %s, without a change to the text', (_, lines, starts) => {
  const pre = document.createElement('pre')
  pre.innerHTML = '<code><div data-code-content></div></code>'
  pre.querySelector('div')!.textContent = lines.join('\n')
  const pieces = codePiecesOf(pre)
  expect(pieces.map(({ from }) => from)).toEqual(starts)
  expect(pre.textContent).toBe(lines.join('\n'))
  // Dividing again must find the pieces already there.
  expect(codePiecesOf(pre)).toEqual(pieces)
})
