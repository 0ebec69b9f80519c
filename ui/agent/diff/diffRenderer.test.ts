import { expect, it } from 'vitest'
import { changeIndexAt, readFileDiff } from './diffRenderer.ts'

// Lines 5 and 8 stand in one hunk, as git shows it; without lines around them they are two.
const diff = `diff --git a/notes.txt b/notes.txt
--- a/notes.txt
+++ b/notes.txt
@@ -2,9 +2,10 @@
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
@@ -28,5 +29,5 @@
 28
 29
-30
+thirty
 31
 32
`

it.each([
  ['additions', 5, 0],
  ['additions', 6, 0],
  ['deletions', 5, 0],
  ['deletions', 8, 1],
  ['additions', 31, 2],
  ['deletions', 30, 2],
  ['additions', 7, -1],
] as const)('counts the runs of changes as git does: %s, line %i', (side, line, index) => {
  const oldText = Array.from({ length: 40 }, (_, number) => `${number + 1}\n`).join('')
  const newText = oldText.replace('\n5\n', '\nfive\nand a half\n').replace('\n8\n', '\n').replace('\n30\n', '\nthirty\n')
  for (const texts of [{}, { oldText, newText }])
    expect(changeIndexAt(readFileDiff({ path: 'notes.txt', diff, ...texts })!, side, line)).toBe(index)
})
