import { expect, it } from 'vitest'
import { joinHalves } from './joinHalves.ts'

const list = '```csv\nid;name\n1;iron hook\n2;wooden bo'
const table = '| Id | Name |\n|---|---|\n| 1 | hook |\n| 2 | wooden bo'

it.each([
  ['the rest of a word', table, 'x |\n', `${table}x |\n`],
  ['a new fence and the line that was cut', list, '```csv\n2;wooden box\n```', `${list}x\n\`\`\``],
  ['a new fence and the next line', '```csv\nid;name\n1;iron hook', '```csv\n2;wooden box\n```', '```csv\nid;name\n1;iron hook\n2;wooden box\n```'],
  ['the table from its beginning', table, '| Id | Name |\n|---|---|\n| 2 | wooden box |\n', `${table}x |\n`],
  ['a line like the one before', '```html\n    </p>\n  </div>', '\n  </div>\n</body>', '```html\n    </p>\n  </div>\n  </div>\n</body>'],
])('a reply that was cut off goes on in one piece with %s', (_, half, rest, whole) => expect(joinHalves(half, rest)).toBe(whole))
