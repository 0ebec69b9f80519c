/*
 * Checks how keys in code lead to texts, first on a small tree with a snippet of code for each
 * case, then on the program's own sources against its English locale. The second check collects
 * the keys that the sources name and expects none of the locale's keys to be left over.
 */
import { globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { flattenTexts } from './messageTextsRule.ts'
import { findNamedTexts, readSections } from './textsWithFiles.ts'

const texts = {
  hub: { title: 'Hub', titles: 'Hubs', job: { done: 'Done in @:hub.title', failed: { text: 'Failed' } } },
  modes: { mode: 'Mode', exit: 'Leave the @:modes.mode' },
}

// The text of modes.exit links to modes.mode, so naming the one brings both. In the last case
// "modes" has no dot and is no key, while hub.example.com opens the section hub and finds nothing
// in it, which leaves an empty object.
it.each([
  ['a whole key', '$t("hub.titles")', { hub: { titles: 'Hubs' } }],
  ['a key with what its text holds', `t('modes.exit')`, { modes: texts.modes }],
  ['a section to which the code adds a name', `const TEXTS = 'hub.job.failed'`, { hub: { job: { failed: texts.hub.job.failed } } }],
  ['the beginning of a key', `\`hub.job.\${state}\``, { hub: { title: 'Hub', job: texts.hub.job } }],
  ['the beginning of a name', `\`hub.title\${count === 1 ? '' : 's'}\``, { hub: { title: 'Hub', titles: 'Hubs' } }],
  ['what only looks like a key', `open('hub.example.com', "modes")`, { hub: {} }],
])('finds the texts of %s', (_, code, found) => expect(findNamedTexts(code, texts)).toEqual(found))

// A key that is put together from bare words has its text only after a moment, or it is one that nobody shows any more.
it('finds every text of the program in some file', () => {
  const root = join(import.meta.dirname, '..')
  const sections = readSections(join(root, 'locales/en-US'))
  // Tests are left out, since a key that stands in a test alone is shown to nobody.
  const files = globSync(['ui/**/*.{ts,vue}', 'shared/**/*.ts'], { cwd: root, exclude: ['**/*.test.ts'] })
  const named = new Set(files.flatMap(file => Object.keys(flattenTexts(findNamedTexts(readFileSync(join(root, file), 'utf8'), sections)))))
  // Comparing the list itself, not its length, makes a failure print the unnamed keys.
  expect(Object.keys(flattenTexts(sections)).filter(key => !named.has(key))).toEqual([])
})
