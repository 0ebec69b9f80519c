/*
 * Checks how an edited draft is laid back over the parts of a reply, whose tool calls must survive
 * every edit.
 */
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import { expect, it } from 'vitest'
import { editedContent } from './editedContent.ts'

const call: MessagePart = { type: 'tool-call', toolCallId: '1', toolName: 'search', input: {} }
const contentOf = (...parts: (string | MessagePart)[]) => parts.map(part => typeof part === 'string' ? { type: 'text' as const, text: part } : part)

it.each([
  ['one letter in the middle', 'I look.\n\nAnd agin.\n\nHere it is.', ['I look.', call, 'And agin.', call, 'Here it is.']],
  ['all', 'New', ['New', call, call]],
  ['the end alone', 'I look.\n\nAnd again.', ['I look.', call, 'And again.', call]],
  ['nothing', 'I look.\n\nAnd again.\n\nHere it is.', ['I look.', call, 'And again.', call, 'Here it is.']],
])('leaves the calls of a reply in their places when one changes %s', (_, draft, expected) => {
  // With 'the end alone', the first two texts match the draft and are cut from it. Nothing is left
  // for the third, so it disappears while both calls stay.
  expect(editedContent(contentOf('I look.', call, 'And again.', call, 'Here it is.'), draft)).toEqual(contentOf(...expected))
})

// The ideographic space is not among the blanks that are stripped, unlike the line breaks around
// it.
it('keeps the indentation of the first line', () => expect(editedContent(contentOf('Old'), '\n\n\u3000New\n')).toEqual(contentOf('\u3000New')))

it('gives a text to a message that had none', () => expect(editedContent([call], 'New')).toEqual(contentOf(call, 'New')))
