/*
 * Checks that a reply which was cut off and its continuation become one text, though models resume
 * in different ways: in mid-word, with a new fence, or with lines repeated. The first tests call
 * `joinHalves` directly, the last goes through `createReplyParts` over several rounds.
 */
import { expect, it } from 'vitest'
import { joinHalves } from './joinHalves.ts'
import { createReplyParts } from './replyParts.ts'

const list = '```csv\nid;name\n1;iron hook\n2;wooden bo'
const table = '| Id | Name |\n|---|---|\n| 1 | hook |\n| 2 | wooden bo'

it.each([
  ['the rest of a word', table, 'x |\n', `${table}x |\n`],
  ['a new fence and the line that was cut', list, '```csv\n2;wooden box\n```', `${list}x\n\`\`\``],
  ['a new fence and the next line', '```csv\nid;name\n1;iron hook', '```csv\n2;wooden box\n```', '```csv\nid;name\n1;iron hook\n2;wooden box\n```'],
  ['the table from its beginning', table, '| Id | Name |\n|---|---|\n| 2 | wooden box |\n', `${table}x |\n`],
  ['a line like the one before', '```html\n    </p>\n  </div>', '\n  </div>\n</body>', '```html\n    </p>\n  </div>\n  </div>\n</body>'],
])('a reply that was cut off goes on in one piece with %s', (_, half, rest, whole) => expect(joinHalves(half)(rest)).toBe(whole))

// The half has 300,000 characters of equal lines, where a search that starts anew at each of them
// could take far too long.
it('goes on quickly where a model has repeated the line of a table', { timeout: 5000 }, () => {
  const half = `${'|---|\n'.repeat(50_000)}Text`
  expect(joinHalves(half)(' and more')).toBe(`${half} and more`)
})

it('goes on in one piece each time, also when the model thinks first', () => {
  let parts = createReplyParts([{ type: 'text', text: list }]).parts
  for (const rest of ['```csv\n2;wooden box\n3;met', '```csv\n3;metal ring\n```']) {
    const reply = createReplyParts(parts)
    reply.startReasoning()
    reply.endReasoning()
    // Splits the opening fence after "```cs", so the repeated beginning is not complete in the
    // first piece.
    reply.addText(rest.slice(0, 5))
    reply.addText(rest.slice(5))
    parts = reply.parts
  }
  // Both thoughts stand before a single text, though the second came after text had begun.
  expect(parts).toMatchObject([{ type: 'reasoning' }, { type: 'reasoning' }, { type: 'text', text: `${list}x\n3;metal ring\n\`\`\`` }])
})
