/*
 * Checks how a reply is cut into texts and diffs, and when the whole output of a command may be
 * shown as changed files. Both tables compare only the paths found, not the diff texts.
 */
import { expect, it } from 'vitest'
import { cutAtDiffs, readDiff } from './replyDiffs.ts'

const FIRST = '--- a/one.ts\n+++ b/one.ts\n@@ -1 +1 @@\n-a\n+b\n'
/**
 * The new name of a deleted file is /dev/null, so its path has to come from the "---" line.
 */
const GONE = 'diff --git a/two.ts b/two.ts\ndeleted file mode 100644\n--- a/two.ts\n+++ /dev/null\n@@ -1 +0,0 @@\n-a\n'

// A 1 in the last column means that the text stays in one piece, without files.
it.each([
  ['a diff between texts', `Look:\n\`\`\`diff\n${FIRST}\`\`\`\nDone.`, ['Look:\n', ['one.ts'], '\nDone.']],
  ['several files', `~~~patch\ndiff --git a/one.ts b/one.ts\n${FIRST}${GONE}~~~`, [['one.ts', 'two.ts']]],
  ['an example of a fence', `\`\`\`\`md\n\`\`\`diff\n${FIRST}\`\`\`\n\`\`\`\`\n`, 1],
  ['lines without a file', '```diff\n-a\n+b\n```', 1],
  ['a diff without a language', `\`\`\`\n${FIRST}\`\`\``, [['one.ts']]],
  ['a diff with its command, and one with more output', `\`\`\`\n$ git diff\n${FIRST}\`\`\`\n\`\`\`\n${FIRST}one.ts\n\`\`\``, 1],
  ['code', `\`\`\`ts\nlet a\n\`\`\`\n\`\`\`diff\n${FIRST}\`\`\``, ['```ts\nlet a\n```\n', ['one.ts']]],
] as const)('cuts a reply at its diffs: %s', (_, text, pieces) => {
  // A piece with files turns into the list of their paths, any other into its text.
  const cut = cutAtDiffs(text).map(({ text, files }) => files?.map(({ path }) => path) ?? text)
  expect(cut).toEqual(pieces === 1 ? [text] : pieces)
})

// The octal bytes 303 and 234 are the UTF-8 form of "Ü". A rename gives undefined, since a list of
// files would lose the old name.
it.each([
  ['git diff', GONE + FIRST, ['two.ts']],
  ['diff -u', FIRST, ['one.ts']],
  ['git diff of an umlaut', FIRST.replaceAll(/([ab])\/one.ts/g, '"$1/\\303\\234ber uns.md"\t'), ['Über uns.md']],
  ['git diff of a renamed file', `diff --git a/old.ts b/one.ts\nsimilarity index 80%\nrename from old.ts\nrename to one.ts\n${FIRST}`, undefined],
  ['git show', `commit 1a2b\n\n    Tidy up\n\n${GONE}`, undefined],
  ['git diff; ls', `${GONE}one.ts\n`, undefined],
  ['ls', 'one.ts\n', undefined],
])('reads what "%s" has printed', (_, output, paths) => expect(readDiff(output)?.map(({ path }) => path)).toEqual(paths))
