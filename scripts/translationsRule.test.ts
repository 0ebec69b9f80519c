/*
 * Counts the problems that the comparison and the search for French signs report for small sets of
 * texts.
 */
import { expect, it } from 'vitest'
import { compareTranslation, findLooseSigns } from './translationsRule.ts'

const english = { save: 'Save', steps: '{count} step | {count} steps', file: 'As @:markdown file' }

// In the last case "steps" has lost its value and has one form instead of two, and "file" has lost
// its link: three problems from two texts.
it.each([
  ['a whole one', { save: 'Sichern', steps: '{count} Schritt | {count} Schritte', file: 'Als @:{\'markdown\'}-Datei' }, 0],
  ['a text that is missing', { save: 'Sichern', steps: '{count} Schritt | {count} Schritte' }, 1],
  ['a text that the program has no more', { ...english, old: 'Alt' }, 1],
  ['a value, a form and a link', { save: 'Sichern', steps: 'Schritte', file: 'Als Datei' }, 3],
])('finds what is wrong with %s', (_, translation, problems) => {
  expect(compareTranslation(english, translation)).toHaveLength(problems)
})

it('finds French signs that may begin a line alone', () => {
  // The first two texts count; no-break blanks and the double colon do not.
  expect(findLooseSigns({ loose: 'Supprimer « a » ?', colon: 'Erreur : non', kept: 'Supprimer «\u00A0a\u00A0»\u00A0?', parted: 'Un :: Deux' })).toHaveLength(2)
})
