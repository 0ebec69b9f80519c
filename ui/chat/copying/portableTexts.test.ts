/*
 * Compares the whole output of two markdown rewrites with the expected string, so that a changed
 * blank or line break fails as well.
 */
import { expect, it } from 'vitest'
import { renameNotes } from './renameNotes.ts'
import { withCommonFormulas } from './withCommonFormulas.ts'

it.each([
  [String.raw`\( x \) costs $5 or \$6, dear \[Name\]`, String.raw`$x$ costs $5 or \$6, dear \[Name\]`],
  ['So:\n\\[\na = b\n\\]\nAnd `\\(c\\)`', 'So:\n$$\na = b\n$$\nAnd `\\(c\\)`'],
  [String.raw`So \[a^2 = b\]`, 'So \n$$\na^2 = b\n$$'],
  ['| $|v|$ | `a|b` |\n|---|---|', '| $\\vert{}v\\vert{}$ | `a\\|b` |\n|---|---|'],
])('writes formulas as other programs read them: %s', (markdown, expected) => {
  expect(withCommonFormulas(markdown)).toBe(expected)
})

// `[^a-z]` stays because no line defines such a note. The marks in code stay although note 1
// exists.
it('renames the notes of a message, and nothing that only looks like their marks', () => {
  expect(renameNotes('One[^1], `[^1]` and [^a-z].\n\n```\n[^1]\n```\n\n> [^1]: Note', '3-')).toBe('One[^3-1], `[^1]` and [^a-z].\n\n```\n[^1]\n```\n\n> [^3-1]: Note')
})
