/*
 * Checks the texts shown for a tool call: its output, unwrapped and made readable, and its
 * arguments.
 */
import { describe, expect, it } from 'vitest'
import { shownToolInputs, toolOutputText } from './toolCallTexts.ts'

describe('what a tool call shows', () => {
  const circular: Record<string, unknown> = {}
  // JSON.stringify throws on a cycle, which leads to the plain string conversion.
  circular.self = circular

  it.each([
    ['a wrapped text as it is', { type: 'text', text: 'a\n  b' }, 'a\n  b'],
    ['a text wrapped as a value', { type: 'text', value: 'a' }, 'a'],
    ['only the detail of a wrapped record', { type: 'json', value: { code: 1, detail: ' No such file \n' } }, 'No such file'],
    ['a record as indented JSON', { type: 'json', value: { code: 1, detail: ' ' } }, '{\n  "code": 1,\n  "detail": " "\n}'],
    ['why a tool failed', { type: 'error-text', value: 'No network' }, 'No network'],
    ['what no JSON can hold', circular, '[object Object]'],
    ['nothing for no answer', null, undefined],
    ['an empty answer', '', ''],
  ])('shows %s', (_, output, text) => {
    // A blank detail does not count, so that record is shown whole; null gives undefined, whereas
    // an empty text stays an empty text.
    expect(toolOutputText(output)).toBe(text)
  })

  it('leaves out the inner id of a stack', () => {
    // All other arguments are passed on as pairs of name and value.
    expect(shownToolInputs({ knowledgeStackId: '1', query: 'q' })).toEqual([['query', 'q']])
  })
})
