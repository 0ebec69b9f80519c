/*
 * Checks when a reply counts as nothing but a diff and is wrapped in a fence, and when it must
 * come back unchanged.
 */
import { expect, it } from 'vitest'
import { fenceDiff } from './fenceDiff.ts'

/**
 * Holds an added line of three backticks, hence the fence of four.
 */
const DIFF = 'diff --git a/a.md b/a.md\nindex 1..2 100644\n--- a/a.md\n+++ b/a.md\n@@ -1,2 +1,2 @@\n # Title\n-- one\n+```\n'

// The half line "di" passes only because a growing text is judged without its last line.
it.each([
  ['a diff', DIFF, `\`\`\`\`diff\n${DIFF.trim()}\n\`\`\`\``],
  ['a diff in a sentence', `${DIFF}That is all.`, `${DIFF}That is all.`],
  ['a diff whose next file begins', `${DIFF}di`, `\`\`\`\`diff\n${DIFF}di\n\`\`\`\``, true],
  ['a list', '- one\n- two', '- one\n- two'],
  ['a line between texts', '---\n+++ b', '---\n+++ b'],
])('shows %s as it is meant', (_, text, shown, isGrowing = false) => expect(fenceDiff(text, isGrowing)).toBe(shown))
