/*
 * Checks how a diff is read, with git's own counting of changes as the measure. The cases run once
 * with the diff alone and once with both full texts, because knowing the texts must not alter
 * indexes or lines. The last test covers texts that share nothing.
 */
import { expect, it } from 'vitest'
import { changeIndexAt, linesOf, readFileDiff } from './diffRenderer.ts'

// Git shows the changes of lines 5 and 8 in one hunk; without the lines around them they are two.
const diff = `diff --git a/notes.txt b/notes.txt
--- a/notes.txt
+++ b/notes.txt
@@ -2,9 +2,9 @@
 2
 3
 4
-5
+five
+and a half
 6
 7
-8
 9
 10
@@ -28,5 +28,5 @@
 28
 29
-30
+thirty
 31
 32
`

const oldText = Array.from({ length: 40 }, (_, number) => `${number + 1}\n`).join('')
const newText = oldText.replace('\n5\n', '\nfive\nand a half\n').replace('\n8\n', '\n').replace('\n30\n', '\nthirty\n')
const ways = [{}, { oldText, newText }]

it.each([
  ['additions', 5, 0],
  ['additions', 6, 0],
  ['deletions', 5, 0],
  ['deletions', 8, 1],
  ['additions', 30, 2],
  ['deletions', 30, 2],
  ['additions', 7, -1],
] as const)('counts the runs of changes as git does: %s, line %i', (side, line, index) => {
  for (const texts of ways)
    expect(changeIndexAt(readFileDiff({ path: 'notes.txt', diff, ...texts })!, side, line)).toBe(index)
})

// A range may run backwards, as from 7 to 4. Signs appear only where its two ends lie on different
// sides.
it.each([
  [{ start: 30, end: 30, side: 'additions' }, ['thirty']],
  [{ start: 7, end: 4, side: 'additions' }, ['4', 'five', 'and a half', '6']],
  [{ start: 7, end: 8, side: 'deletions' }, ['7', '8']],
  [{ start: 5, end: 6, side: 'deletions', endSide: 'additions' }, ['-5', '+five', '+and a half']],
] as const)('reads the text of selected lines: %j', (range, lines) => {
  for (const texts of ways)
    expect(linesOf(readFileDiff({ path: 'notes.txt', diff, ...texts })!, range)).toEqual(lines)
})

it('gives up a search that would hold up the page', () => {
  // No line of one text occurs in the other, and no diff is given, so the comparison has to run
  // into its time limit.
  const text = (letter: string) => Array.from({ length: 20_000 }, (_, line) => letter + line).join('\n')
  expect(() => readFileDiff({ path: 'a', oldText: text('a'), newText: text('b') })).toThrow()
})
