/*
 * Pins the text that log arguments turn into, the JSON-safe form beneath it, and the message drawn
 * from whatever was thrown. The functions are called directly, so nothing reaches the console.
 */
import { describe, expect, it } from 'vitest'
import { formatLogArguments } from './formatLogArguments.ts'
import { normalizeError } from './normalizeError.ts'
import { serializeForLog } from './serializeForLog.ts'

/**
 * Refers to itself, so a plain JSON.stringify would throw on it.
 */
const loop: Record<string, unknown> = {}
loop.self = loop

describe('log lines', () => {
  // A placeholder with no value left stays as written. In the row with 'loaded', 2 and 'five' fill
  // the placeholders, the object is appended as JSON, and the empty text is dropped instead of
  // leaving a trailing space.
  it.each([
    [[], ''],
    [['%s'], '%s'],
    [['%d%%', 'x'], 'NaN%'],
    [['%i', 3.7], '3.7'],
    [['%j', loop], '{"self":"[Circular]"}'],
    [['%j', undefined], 'undefined'],
    [['loaded %d of %s', 2, 'five', { a: 1 }, ''], 'loaded 2 of five {"a":1}'],
    [[1, 'two'], '1 two'],
  ])('formats %j', (args, expected) => {
    expect(formatLogArguments(args)).toBe(expected)
  })

  it('says why something inside of a record failed, also when a part of it cannot be read', () => {
    const details = { error: new Error('No room left'), get broken(): never { throw new Error('gone') } }
    expect(formatLogArguments(['Not saved', details])).toMatch(/^Not saved \{"error":\{"name":"Error","message":"No room left",.*"broken":"\[Unreadable\]"\}$/)
  })

  // The repeated object is no cycle, yet it is marked, because one set of seen objects serves the
  // whole call.
  it('writes an object once, and marks it afterwards', () => {
    const inner = { a: 1n }
    expect(serializeForLog([inner, inner, () => 1])).toEqual([{ a: '1' }, '[Circular]', '[Function anonymous]'])
  })

  it.each([
    [new Error('  '), undefined, 'Unexpected error'],
    [null, undefined, 'null'],
    [' late ', undefined, 'late'],
    [{ message: 'from a peer' }, undefined, 'from a peer'],
    [undefined, 'Could not save', 'Could not save'],
  ])('finds a message in %s', (error, fallbackMessage, expected) => {
    expect(normalizeError({ error, fallbackMessage }).message).toBe(expected)
  })
})
