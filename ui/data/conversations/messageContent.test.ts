/*
 * Checks both directions of reading stored content: the older text form becomes parts, and parts
 * or older text become plain text.
 */
import { describe, expect, it } from 'vitest'
import { buildMessagePartsFromText, flattenMessageContentToText } from './messageContent.ts'

describe('the content of a message', () => {
  it('is taken apart when it is of the older form', () => {
    // Stored reasoning comes before what is split from the text. The detail of unknown type is
    // dropped.
    expect(buildMessagePartsFromText({ text: '<think>hm</think>Yes', reasoningDetails: [{ type: 'text', text: 'a', signature: 'sig' }, { type: 'unknown' }] })).toEqual([
      { type: 'reasoning', text: 'a', providerOptions: { anthropic: { signature: 'sig' } } },
      { type: 'reasoning', text: 'hm' },
      { type: 'text', text: 'Yes' },
    ])
    // Blank text gives no part, not an empty one.
    expect(buildMessagePartsFromText({ text: ' ' })).toEqual([])
  })

  // Null entries vanish, texts are trimmed, and missing names fall back to 'attachment' or 'tool'.
  it.each([
    ['text', [{ type: 'text', text: ' a ' }, null, { type: 'reasoning', text: 'b' }], 'a\nb'],
    ['a file without a name', [{ type: 'file' }], '[File: attachment]'],
    ['a picture', [{ type: 'image', mediaType: 'image/png' }, { type: 'image' }], '[Image: image/png]\n[Image]'],
    ['tools', [{ type: 'tool-call', toolName: 'search' }, { type: 'tool-result', output: { hits: 2 } }], '[Tool call: search]\n[Tool result: tool] {"hits":2}'],
    ['the older form', { text: 'plain' }, 'plain'],
    ['nothing', null, ''],
  ])('reads as plain text: %s', (_, content, text) => {
    expect(flattenMessageContentToText(content as never)).toBe(text)
  })
})
