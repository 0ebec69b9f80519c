/*
 * Checks the parts that carry a turnstile from text to finished run: cutting it into steps,
 * filling in variables, asking conditions, counting loops, transforming outputs and waiting. The
 * tests of variables, conditions and loops each create their own run or stack, so no state passes
 * from one to the next. Tables hold the edge cases, one row for each rule.
 */
import type { TurnstileCondition, TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { matchTextCondition } from './conditions.ts'
import { useTurnstileDelay } from './delay.ts'
import { useTurnstileLoopStack, validateTurnstileLoops } from './loops.ts'
import { applyOutputTransformer, useTurnstileOutputCapture } from './outputCapture.ts'
import { useTurnstileVariables } from './runVariables.ts'
import { parseStepMarkers } from './stepMarkers.ts'

// The third row shows the counts: none gives 1, "10" is read whole, and "0" stays 0 because a
// string "0" is truthy. The empty text between two markers is dropped. In the last row nothing is
// cut, since markers are lower case and --m-- takes no count.
it.each([
  ['Outline --m-- Expand --c2-- --r--', [{ type: 'm', content: 'Outline' }, { type: 'm', content: 'Expand' }, { type: 'c', repeat: 2 }, { type: 'r', repeat: 1 }]],
  ['--m--', []],
  ['--css--x--cs10----c0--', [{ type: 'css', repeat: 1 }, { type: 'm', content: 'x' }, { type: 'cs', repeat: 10 }, { type: 'c', repeat: 0 }]],
  ['a --x-- --C-- --m2-- b', [{ type: 'm', content: 'a --x-- --C-- --m2-- b' }]],
])('cuts "%s" into steps', (text, steps) => {
  expect(parseStepMarkers(text)).toEqual(steps)
})

describe('the variables of a run', () => {
  it('counts loops while they run and leaves other counters as written', () => {
    const run = useTurnstileVariables()
    run.setVariable('my name', 'Ann')
    // Outermost loop first: {{loop.iteration}} takes the last entry, here inner with 1, while
    // {{outer.iteration}} finds 2 by its loopId.
    const loops = [{ loopId: 'outer', currentIteration: 2, maxIterations: 3 }, { loopId: 'inner', currentIteration: 1, maxIterations: 3 }]
    const text = '{{loop.iteration}} {{outer.iteration}} {{gone.iteration}} {{my name}}'
    expect(run.substituteVariables(text, loops)).toBe('1 2 {{gone.iteration}} Ann')
    expect(run.substituteVariables(text)).toBe('{{loop.iteration}} {{outer.iteration}} {{gone.iteration}} Ann')
  })

  it('asks for what a step still needs', () => {
    const run = useTurnstileVariables()
    const step: TurnstileEntry = { prompt: '{{a!}} {{b!}} {{c}} {{loop.iteration!}}' }
    // A blank counts as missing, so "a" is asked for although it is set. "c" is optional, and the
    // loop counter is left out even with its "!" because no user fills it.
    run.setVariable('a', ' ')
    expect(run.getMissingRequiredVariablesForEntry(step)).toEqual(['a', 'b'])
    run.acknowledgeMissingVariables({ a: '1', b: '2', c: '' })
    expect(run.getMissingRequiredVariablesForEntry(step)).toEqual([])
    expect(run.getAllVariables()).toEqual({ a: '1', b: '2', c: '' })
  })

  it('leaves the fields of newsletters that the user has left empty, and no empty output', () => {
    const run = useTurnstileVariables()
    // All five were shown and left empty. Only {{ contact.FIRSTNAME }} has the bare form
    // word.word, so it stays; {{client.name:Ann}} has a default, which takes it out of that form,
    // and the empty value wins over "Ann".
    run.acknowledgeMissingVariables({ 'contact.FIRSTNAME': '', 'tone': '', 'client.name': '', 'Max._words': '', 'attach_a.pdf': '' })
    // Set as an output, not typed by the user: the exception for newsletters does not apply, and
    // the placeholder goes although draft.1 has the same form.
    run.setVariable('draft.1', '')
    expect(run.substituteVariables('Hallo {{ contact.FIRSTNAME }},{{tone}}{{client.name:Ann}}{{Max. words}}{{attach:a.pdf}}{{draft.1}}')).toBe('Hallo {{ contact.FIRSTNAME }},')
  })

  it('finds an amount by the name that older versions gave it', () => {
    const run = useTurnstileVariables()
    run.setVariable('Share in %', '20')
    // The value is kept as "Share_in_%". "Share_in__" finds it through olderName, but "Share_in_€"
    // does not, because only the known names are converted, not the wanted one. getVariable can be
    // passed to map by itself since it does not use `this`.
    expect(['Share in %', 'Share_in__', 'Share_in_€'].map(run.getVariable)).toEqual(['20', '20', undefined])
  })

  it('keeps outputs under the name by which placeholders find them', async () => {
    const run = useTurnstileVariables()
    const { captureOutput } = useTurnstileOutputCapture(run.setVariable)
    expect(await captureOutput({ prompt: '', saveOutputAs: ' first draft ' }, 'text')).toBe('text')
    // An empty output must not overwrite the earlier one. Both spellings of the name lead to
    // first_draft, so the placeholder still finds "text".
    await captureOutput({ prompt: '', saveOutputAs: 'first draft' }, '')
    expect(run.substituteVariables('{{first draft}}')).toBe('text')
  })
})

describe('a condition', () => {
  // Leaves out caseSensitive, so that the rows below show the default, in which "Yes" equals
  // "yes".
  const condition = (kind: TurnstileCondition['kind'], pattern: string, rest: Partial<TurnstileCondition> = {}): TurnstileCondition => ({ target: 'assistant', kind, pattern, ...rest })

  it.each([
    ['equals', 'Yes', 'yes', true],
    ['regex', '^done$', 'DONE', true],
    ['regex', '(', 'x(', false],
    ['notContains', 'a', 'b', true],
    ['endsWith', '.', 'Yes.', true],
  ] as const)('%s "%s" on "%s"', async (kind, pattern, text, expected) => {
    expect(await matchTextCondition(condition(kind, pattern), text)).toBe(expected)
  })

  it('respects letters when told to, and is false before there is a text', async () => {
    const run = useTurnstileVariables()
    expect(await matchTextCondition(condition('equals', 'Yes', { caseSensitive: true }), 'yes')).toBe(false)
    // With an empty text "notContains" would be true; before the first answer it must be false all
    // the same.
    expect(await matchTextCondition(condition('notContains', 'x'), run)).toBe(false)
    run.trackLastMessages('question', 'answer')
    // Only the user's text changes. The answer from the call before is kept, and the next check
    // relies on that.
    run.trackLastMessages('next')
    expect(await matchTextCondition(condition('contains', 'ANSWER'), run)).toBe(true)
    expect(await matchTextCondition(condition('equals', 'next', { target: 'user' }), run)).toBe(true)
  })
})

describe('loops', () => {
  it('end at their limit before their condition is asked', async () => {
    const loops = useTurnstileLoopStack()
    loops.pushActiveLoop({ loopId: 'a', currentIteration: 1, maxIterations: 2, exitCondition: { target: 'assistant', kind: 'contains', pattern: 'done' } })
    expect(await loops.checkLoopExit('a', 'more')).toBe(false)
    // Asking does not take the loop off the stack: it can still be counted up and asked again
    // below.
    expect(await loops.checkLoopExit('a', 'done')).toBe('exitCondition')
    loops.incrementLoopIteration('a')
    // Now at 2 of 2, the loop reports its limit although "done" would meet the condition as well.
    expect(await loops.checkLoopExit('a', 'done')).toBe('maxIterations')
    expect(await loops.checkLoopExit('b', 'done')).toBe(false)
  })

  const start = (loopId: string): TurnstileEntry => ({ isMeta: true, type: 'loopStart', loopId })
  const end = (loopId: string): TurnstileEntry => ({ isMeta: true, type: 'loopEnd', loopId })
  it.each([
    [[start('a'), { prompt: 'x' }, end('a')], [], []],
    [[end('a'), start('a')], ['Loop End "a" at position 1 appears before its Loop Start at position 2'], []],
    [[start('a')], [], ['Loop Start "a" at position 1 has no matching Loop End']],
    [[start('a'), end('b'), start('a'), end('')], ['Duplicate Loop Start with ID "a" at positions 1, 3', 'Loop End "b" at position 2 has no matching Loop Start', 'Loop End at position 4 is missing Loop ID'], ['Loop Start "a" at position 1 has no matching Loop End']],
  ])('are checked in pairs (%#)', (entries, errors, warnings) => {
    // Warnings alone leave the result valid: a start without an end is one, an end without a start
    // is an error. Positions count from 1.
    expect(validateTurnstileLoops(entries)).toEqual({ valid: errors.length === 0, errors, warnings })
  })
})

/**
 * Has a number, a string and a null, because each is written out differently: "x" comes without
 * quotes, an object as JSON, null as "null".
 */
const json = '{"items":[{"id":1},{"id":"x"}],"none":null}'
// A path that is missing in bare JSON gives undefined, but in a fenced block the whole output
// comes back unchanged, as it does when a pattern or a range does not fit. A regex with a group
// gives the group, so "total: 42" becomes "42".
it.each([
  ['jsonPath', 'items[1].id', json, 'x'],
  ['jsonPath', 'items[0]', json, '{"id":1}'],
  ['jsonPath', 'none.more', json, 'null'],
  ['jsonPath', 'missing.key', json, undefined],
  ['jsonPath', 'a', 'not json', 'not json'],
  ['jsonPath', 'items[1].id', `Sure:\n\`\`\`json\n${json}\n\`\`\`\nDone.`, 'x'],
  ['jsonPath', 'missing', `\`\`\`\n${json}\n\`\`\``, `\`\`\`\n${json}\n\`\`\``],
  ['regex', 'total: (\\d+)', 'total: 42', '42'],
  ['regex', '\\d+', 'none', 'none'],
  ['slice', '-3:', 'abcdefgh', 'fgh'],
  ['slice', '2', 'abcdefgh', 'cdefgh'],
  ['slice', 'x:', 'abc', 'abc'],
] as const)('%s "%s" of "%s"', async (type, pattern, output, expected) => {
  expect(await applyOutputTransformer(output, { type, pattern })).toBe(expected)
})

it('waits, and may be skipped', async () => {
  vi.useFakeTimers()
  // Registered before anything can fail, so that real timers return even after a failed
  // expectation.
  onTestFinished(() => void vi.useRealTimers())
  const { executeDelay, skipDelay, delayRemaining, isDelaying } = useTurnstileDelay()
  const done = vi.fn()
  // Not awaited: the promise settles only when the fake clock moves, which happens further down.
  void executeDelay(3).then(done)
  await vi.advanceTimersByTimeAsync(1000)
  expect([delayRemaining.value, isDelaying.value]).toEqual([2, true])
  await vi.advanceTimersByTimeAsync(2000)
  expect([done.mock.calls.length, delayRemaining.value]).toEqual([1, 0])
  void executeDelay(3).then(done)
  skipDelay()
  // Moves no time, but lets the promise callbacks run, so that `done` has its second call before
  // it is counted.
  await vi.advanceTimersByTimeAsync(0)
  expect(done).toHaveBeenCalledTimes(2)
})
