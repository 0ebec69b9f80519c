import { expect, it } from 'vitest'
import { buildSkillMdContent, changeSkillMdContent, parseSkillFrontmatter, readSkillInstructions, renameSkill } from './skillMd.ts'

const file = (...lines: string[]) => ['---', ...lines, '---', '', '# Body', 'name: not this'].join('\n')

it('reads the head of a skill file', () => {
  const head = file(
    'name: "pdf"',
    'description: |',
    '  First: line',
    '    second',
    '',
    '  fourth',
    '',
    'metadata:',
    '  author: \'Ada\'',
    '  - no pair',
    '  __proto__: x',
    'allowed-tools: Read, Write',
    'license:',
  )
  expect(parseSkillFrontmatter(head)).toEqual({
    name: 'pdf',
    description: 'First: line\n  second\n\nfourth',
    metadata: Object.fromEntries([['author', 'Ada'], ['__proto__', 'x']]),
    allowedTools: 'Read, Write',
  })
  // Some editors on Windows write a byte order mark and CRLF.
  expect(parseSkillFrontmatter(`\uFEFF${head.replaceAll('\n', '\r\n')}`)).toEqual(parseSkillFrontmatter(head))
})

it.each([
  ['begins in the next line', ['description:', '  Use this when: tests', '  are wanted']],
  ['goes on in the next line', ['description: "Use this when: tests', '  are wanted"']],
  ['has empty lines', ['description: \'Use this when: tests', '', '  are wanted', '', '  \'']],
  ['a program has cut', ['description: "Use this wh\\', '  en: tests\\', '  \\ are wanted"']],
])('reads a description that %s', (_, lines) => {
  expect(parseSkillFrontmatter(file('name: a', ...lines, 'license: MIT'))).toEqual({ name: 'a', description: 'Use this when: tests are wanted', license: 'MIT' })
})

it.each([
  ['Use when the user says "ship it"', 'Use when the user says "ship it"'],
  ['"Says \\"Hello\\""', 'Says "Hello"'],
  ['\'It\'\'s free\'', 'It\'s free'],
  // Some programs escape all characters outside ASCII.
  [String.raw`"Pr\xFCft Gr\xF6\xDFe, \u30c6\u30b9\u30c8 \U0001F600 \uD83D\uDE00, \U7FFFFFFF C:\\users"`, 'Prüft Größe, テスト 😀 😀, U7FFFFFFF C:\\users'],
])('reads the description %s', (written, description) => {
  expect(parseSkillFrontmatter(file('name: a', `description: ${written}`))?.description).toBe(description)
})

it.each([
  ['no head', 'name: a\ndescription: b'],
  ['an empty description', file('name: a', 'description: >', 'license: MIT')],
  ['no name', file('description: b')],
])('refuses a file with %s', (_, text) => {
  expect(parseSkillFrontmatter(text)).toBeNull()
})

it.each([
  'Use it for tests.',
  'Use it: always',
  'Ends in a colon:',
  'true',
  '| x # y',
  'Of the users\'',
  '"Quoted" and \\ back',
  'First\n\n  second: "x"\n---\nthird',
])('writes %j so that it is read back', (description) => {
  const text = buildSkillMdContent({ name: 'my-skill', description, instructions: '# Do\n---\nit' })
  expect(parseSkillFrontmatter(text)).toEqual({ name: 'my-skill', description })
  expect(readSkillInstructions(text)).toBe('# Do\n---\nit')
})

it('changes what the user edits and keeps the rest of the head', () => {
  const old = file('name: pdf (acme)', 'license: MIT', 'description: >-', '  Old', '  text', 'metadata:', '  version: "2"', 'allowed-tools: Read', 'other: kept')
  const changed = changeSkillMdContent(old, { name: 'pdf', description: 'New: text', instructions: 'Go' })
  expect(changed).toBe(`${file('name: pdf (acme)', 'license: MIT', 'description: "New: text"', 'metadata:', '  version: "2"', 'allowed-tools: Read', 'other: kept').split('# Body')[0]}Go\n`)
  expect(renameSkill(old, 'pdf')).toBe(old.replace('pdf (acme)', 'pdf'))
  expect(changeSkillMdContent('no head', { name: 'pdf', description: 'New', instructions: 'Go' })).toBe('---\nname: pdf\ndescription: New\n---\n\nGo\n')
})
