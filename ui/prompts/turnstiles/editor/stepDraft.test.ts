/*
 * Checks the way of a step from its stored entry to a draft and back, and what is said about the
 * draft in between. Each table row opens an entry with `openStep`, and the first two tables then
 * lay changes over the draft as a form would. The result goes to `storeStep`, `isStepComplete` or
 * `findFault`. The last test reads the summary texts and the check for advanced settings.
 */
import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { StepDraft } from './stepDraft.ts'
import { expect, it } from 'vitest'
import { findFault, hasAdvancedSettings, isStepComplete, openStep, storeStep } from './stepDraft.ts'
import { summarizeStep } from './stepSummary.ts'

const message: TurnstileEntry = { id: 's', prompt: ' Hi ' }
const meta = (type: string, fields: object = {}) => ({ id: 's', isMeta: true, type, ...fields }) as TurnstileEntry
/**
 * It has no `variable`, so opening it fills in an empty one. That is why a row which only switches
 * `target` to 'variable' is incomplete.
 */
const condition = { target: 'assistant', kind: 'contains', pattern: 'x', caseSensitive: false } as const
const model = { id: 'm', providerId: 'p' }
/**
 * A stored message carries these four as null when nothing is chosen. The dynamic selection is not
 * among them, because it is left out when it is null.
 */
const emptyContext = { partialSelectableAttachments: null, partialRTDInfo: null, partialToolsetsInfo: null, partialLiveContextsInfo: null }

// A row holds its name, the stored entry, the changes to the draft and the entry expected back.
// `toEqual` takes a field that is undefined for one that is missing, so the rows list only what
// has a value.
it.each<[string, TurnstileEntry, Partial<StepDraft>, object]>([
  ['a prompt as it was typed, with what no form knows', { ...message, partialKnowledgeStacksInfo: { knowledgeStackIds: ['k'] } }, {}, { ...message, ...emptyContext, partialKnowledgeStacksInfo: { knowledgeStackIds: ['k'] } }],
  ['texts without blanks around them, and none that are empty', { ...message, note: 'old' }, { note: ' ', label: ' a ', saveOutputAs: ' b ', transformerType: 'regex', transformerPattern: ' ' }, { ...message, ...emptyContext, label: 'a', saveOutputAs: 'b' }],
  ['no fallback model that is not used', message, { onError: 'stop', fallbackModelInfo: model }, { ...message, ...emptyContext, onError: 'stop' }],
  ['the fallback model that is used', message, { onError: 'fallbackModel', fallbackModelInfo: model }, { ...message, ...emptyContext, onError: 'fallbackModel', fallbackModelInfo: model }],
  ['no web search that is off', { ...message, partialRTDInfo: { isEnabled: false } as never }, {}, { ...message, ...emptyContext }],
  ['a condition without the name of a variable that it no longer reads', meta('if', { condition: { ...condition, target: 'variable', variable: 'v' } }), { condition: { ...condition, pattern: ' x', variable: 'v' } }, meta('if', { condition: { ...condition, pattern: ' x' }, onPass: 'continue', onFail: 'continue' })],
  ['only the count that a branch needs', meta('if', { condition, gotoLabel: 'a' }), { onPass: 'skipNext', skipCount: 2 }, meta('if', { condition, onPass: 'skipNext', onFail: 'continue', skipCount: 2 })],
  ['how often a loop runs, and no exit without a pattern', meta('loopStart', { loopId: 'l' }), { hasExitCondition: true }, meta('loopStart', { loopId: 'l', maxIterations: 3 })],
  ['a checkpoint that asks for nothing', meta('checkpoint', { autoContinueSeconds: 0, promptForVariables: [], repeat: 1 }), {}, meta('checkpoint')],
])('stores %s', (_, entry, changes, expected) => {
  // The id 'new' is not used here, since every entry in the table brings its own, 's'.
  expect(storeStep({ ...openStep(entry, 'new'), ...changes })).toEqual(expected)
})

// The two rows with an exit condition belong together: switched on without a pattern it is dropped
// on storing and blocks nothing, but with the pattern 'x' and a variable that has no name it does.
it.each<[boolean, TurnstileEntry, Partial<StepDraft>]>([
  [false, message, { prompt: ' ' }],
  [true, meta('checkpoint'), {}],
  [false, meta('c'), { repeat: 0 }],
  [false, meta('if', { condition: { ...condition, target: 'variable' } }), {}],
  [true, meta('if', { condition }), {}],
  [false, meta('loopEnd'), {}],
  [true, meta('loopStart', { loopId: 'l' }), { hasExitCondition: true }],
  [false, meta('loopStart', { loopId: 'l', exitCondition: { ...condition, target: 'variable' } }), {}],
  [false, { personaId: '' }, {}],
])('says %s of whether it can be saved: %o %o', (expected, entry, changes) => {
  expect(isStepComplete({ ...openStep(entry, 'new'), ...changes })).toBe(expected)
})

// Rows without a fault matter as much as the others: a label that no branch goes to is not looked
// up, and '(fine' is a fault only where the kind is 'regex'. The loop with the pattern '[' has no
// matching end either, but the pattern is reported first.
it.each<[ReturnType<typeof findFault>, TurnstileEntry]>([
  [undefined, meta('if', { condition, onPass: 'gotoLabel', gotoLabel: 'end' })],
  ['unknownLabel', meta('if', { condition, onPass: 'gotoLabel', gotoLabel: 'start' })],
  ['unknownLabel', meta('if', { condition, onFail: 'gotoLabel' })],
  [undefined, meta('if', { condition, gotoLabel: 'start' })],
  ['invalidPattern', meta('if', { condition: { ...condition, kind: 'regex', pattern: '(fine' } })],
  [undefined, meta('if', { condition: { ...condition, pattern: '(fine' } })],
  ['invalidPattern', meta('loopStart', { exitCondition: { ...condition, kind: 'regex', pattern: '[' } })],
  [undefined, meta('loopStart', { loopId: 'l ' })],
  ['loopWithoutEnd', meta('loopStart', { loopId: 'renamed' })],
  ['invalidPattern', { prompt: 'a', outputTransformer: { type: 'regex', pattern: '*' } }],
])('finds %s in %j', (expected, entry) => {
  // This one later step serves all rows: 'end' finds its label despite the blank and the '#',
  // 'start' finds nothing, and a loop named 'l ' finds its end 'l'.
  expect(findFault(openStep(entry, 'new'), [{ label: ' #end', kind: 'loopEnd', loopId: 'l' }])).toBe(expected)
})

it('tells what a step does', () => {
  // `Object.values` gives the title first and the detail second, in the order in which
  // `summarizeStep` writes them.
  const describe = (entry: TurnstileEntry) => Object.values(summarizeStep(openStep(entry, 's')))
  expect(describe(meta('if', { condition: { ...condition, pattern: ' x ', caseSensitive: true }, onPass: 'skipNext', skipCount: 2, onFail: 'gotoLabel', gotoLabel: 'review' })))
    .toEqual(['assistant contains "x" (case sensitive)', 'If True: Skip Next 2 · If False: Go to Label #review'])
  // The entry has no `maxIterations`, so the 3 comes from `emptyStep`.
  expect(describe(meta('loopStart', { loopId: 'main', exitCondition: condition }))).toEqual(['main (3×)', 'Exit early when condition is met: assistant contains "x"'])
  expect(hasAdvancedSettings(openStep(message, 's'))).toBe(false)
  expect(hasAdvancedSettings(openStep({ ...message, pauseAfter: true }, 's'))).toBe(true)
})
