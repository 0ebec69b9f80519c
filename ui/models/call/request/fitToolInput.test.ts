/*
 * Checks how tool input written by a model is fitted to the tool's schema, and above all when it
 * must stay as it is. The tables call `fitToolInput` on a single field, once as a tool that only
 * reads and once as one that may change something. The last test takes the whole way through
 * `repairToolCall`, and one table covers `withLongIds`, which keeps long ids exact.
 */
import { describe, expect, it } from 'vitest'
import { withLongIds } from '../reply/keepLongIds.ts'
import { fitToolInput, repairToolCall } from './fitToolInput.ts'

const integer = { type: 'integer' }
const text = { type: 'string' }
const integers = { type: 'array', items: integer }
const choice = { type: 'string', enum: ['new', 'old'] }
const orNull = (schema: object) => ({ anyOf: [schema, { type: 'null' }] })
/**
 * The schema names no `required`, so the field is optional and may be dropped when `onlyReads` is
 * true.
 */
const fit = (schema: unknown, value: unknown, onlyReads = false) => fitToolInput({ value }, { type: 'object', properties: { value: schema } }, onlyReads)

describe('a call of a tool', () => {
  // `'["1", 2]'` is parsed first, then its items are fitted, which turns "1" into 1. The quoted
  // `550e8400` passes the id check because a quote stands before it, while a bare `12e5` would
  // not.
  it.each<[unknown, unknown, unknown]>([
    [integer, '5', 5],
    [{ type: ['number', 'null'] }, '0.5', 0.5],
    [{ type: 'boolean' }, 'True', true],
    [orNull(integer), 'null', null],
    [{ type: 'integer', enum: [1, 2] }, '2', 2],
    [integers, '["1", 2]', [1, 2]],
    [{ type: 'array', items: text }, '["550e8400-e29b"]', ['550e8400-e29b']],
    [{ type: 'array', items: { properties: { page: integer } } }, [{ page: '3' }], [{ page: 3 }]],
  ])('gets what a text stands for where the schema wants it (%j, %j)', (schema, given, expected) => expect(fit(schema, given)).toEqual({ value: expected }))

  // These run with `onlyReads` true, the mode that may drop fields, so they also show that nothing
  // is left out. `'1.5'` does parse, but 1.5 is no integer, so the text returns.
  it.each<[unknown, unknown]>([
    [text, '1.10'],
    [orNull(text), 'null'],
    [{ anyOf: [integer, text] }, '5'],
    [integer, '007'],
    [integer, '1.5'],
    [integer, '12e5'],
    [integer, '1234567890123456789'],
    [integers, '[1234567890123456789]'],
    [integers, '[1, 12e5]'],
    [integers, '["/home/a", "/ho'],
    [{ type: 'array', items: text }, '[1.10]'],
    [{ type: 'integer', enum: [1, 2] }, '3'],
    [orNull({ $ref: '#/$defs/page' }), '5'],
    [{ $ref: '#/$defs/page' }, null],
    [{ type: 'any' }, ''],
    [{}, '5'],
    [undefined, null],
  ])('keeps a value that may be meant so (%j, %j)', (schema, given) => expect(fit(schema, given, true)).toEqual({ value: given }))

  it.each([
    ['{"id":7312345678901234567}', '{"id":"7312345678901234567"}'],
    ['{"since":1735660812345000000}', '{"since":1735660812345000000}'],
  ])('names the id that the model has written (%s)', (given, expected) => expect(withLongIds(given)).toBe(expected))

  it.each<[unknown, unknown]>([
    [integer, null],
    [integer, 'null'],
    [text, null],
    [choice, ''],
    [orNull(integer), ''],
  ])('leaves out an empty field only where it changes nothing (%j, %j)', (schema, given) => {
    expect(fit(schema, given, true)).toEqual({})
    // A tool that may change something gets the empty value, since leaving it out could mean
    // something else there.
    expect(fit(schema, given)).toEqual({ value: given })
    expect(fitToolInput({ value: given }, { properties: { value: schema }, required: ['value'] }, true)).toEqual({ value: given })
  })

  it.each([['__VORN_web_search', {}], ['__VORN_live_context_orders', { value: null }]])('of the program itself (%s) has the input %j where a field was null', async (toolName, expected) => {
    const schema = { properties: { value: text } }
    const toolCall = { type: 'tool-call' as const, toolCallId: 'a', toolName, input: '{"value":null}' }
    // The tool must be listed under its own name, or `repairToolCall` returns null before it asks
    // for the schema.
    const repaired = await repairToolCall({ toolCall, tools: { [toolName]: {} }, inputSchema: async () => schema } as never)
    expect(JSON.parse(repaired!.input)).toEqual(expected)
  })
})
