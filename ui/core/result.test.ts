/*
 * Pins down how a Result carries a value or an error from step to step: failures pass through
 * lists, maps and chains untouched, and turn into a thrown error only at unwrap or orThrow.
 */
import { describe, expect, it } from 'vitest'
import { Result } from './result.ts'

describe('result', () => {
  it('keeps the first failure of a list or record itself', () => {
    const first = Result.err(new Error('A'))
    expect(Result.all([Result.ok(1), first, Result.err(new Error('B'))])).toBe(first)
    // Keys that are whole numbers come first and in rising order, so "1" is looked at before "2"
    // and "x" though it is written last.
    expect(Result.all({ 2: Result.ok(1), x: Result.err(new Error('Y')), 1: first })).toBe(first)
    expect(Result.all({ b: Result.ok(1), a: Result.ok('two') }).unwrap()).toEqual({ b: 1, a: 'two' })
    expect(Result.all([]).unwrap()).toEqual([])
  })

  it('always carries an error, and throws it only when nobody answers for it', () => {
    // A falsy error is replaced by one with an empty message, so that reading the message cannot
    // fail.
    const failure = Result.err(null)
    expect(failure.isErr && failure.error.message).toBe('')
    expect(() => Result.err(new Error('gone')).unwrap()).toThrow('gone')
    expect(Result.err<number>(new Error('gone')).unwrap(value => value, () => 5)).toBe(5)
    expect(Result.ok(2).unwrap(value => value * 3)).toBe(6)
  })

  it('maps and chains only what is ok', () => {
    expect(Result.ok(2).map(value => value + 1).unwrap()).toBe(3)
    expect(Result.ok(2).chain(() => Result.err(new Error('late'))).isErr).toBe(true)
    // expect.unreachable throws if it is called, which proves that map skips its function on a
    // failure.
    expect(Result.err<number>(new Error('early')).map(() => expect.unreachable()).isErr).toBe(true)
  })

  it('turns a thrown error into a failure', async () => {
    const result = await Result.from(() => JSON.parse('{'))
    expect(result.isErr).toBe(true)
  })

  it('goes on after a step that has worked, and throws the error of one that has failed', async () => {
    await expect(Result.orThrow(Promise.resolve(Result.ok(1)))).resolves.toBeUndefined()
    await expect(Result.orThrow(Promise.resolve(Result.err(new Error('gone'))))).rejects.toThrow('gone')
  })
})
