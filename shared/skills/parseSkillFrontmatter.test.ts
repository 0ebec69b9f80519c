import { expect, it } from 'vitest'
import { parseSkillFrontmatter } from './parseSkillFrontmatter.ts'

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
  expect(parseSkillFrontmatter(head.replaceAll('\n', '\r\n'))).toEqual(parseSkillFrontmatter(head))
})

it.each([
  ['no head', 'name: a\ndescription: b'],
  ['an empty description', file('name: a', 'description: >', 'license: MIT')],
  ['no name', file('description: b')],
])('refuses a file with %s', (_, text) => {
  expect(parseSkillFrontmatter(text)).toBeNull()
})
