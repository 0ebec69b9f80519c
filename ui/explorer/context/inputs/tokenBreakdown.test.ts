/*
 * Checks how the tokens of one request are set against a window, before and after vLLM cuts the
 * prompt.
 */
import { expect, it } from 'vitest'
import { countRecipeTokens, createPromptRecipe } from '../simulator/promptRecipe.ts'
import { defaultPromptCap, toTokenBreakdown, toVllmBudget } from './tokenBreakdown.ts'

/**
 * Begins with the counts of the usual recipe and replaces those that a test names.
 */
const request = (limit: number, tokens: object = {}) => toTokenBreakdown({ ...countRecipeTokens(createPromptRecipe()), ...tokens }, limit)

it('counts a request against the window', () => {
  expect(request(8192)).toMatchObject({ system: 11, user: 19, history: 0, output: 512, total: 542, remaining: 7650, status: 'ok' })
  expect(request(512)).toMatchObject({ remaining: -30, status: 'over' })
  expect(request(0)).toMatchObject({ percent: 0, status: 'over' })
})

// 1024 − 900 − 256 is negative, so the least cap of 256 applies.
it.each([
  [8192, 512, 7424],
  [1024, 900, 256],
  [0, 512, 0],
])('cuts the prompt for a window of %d and an answer of %d to %d', (limit, output, cap) => {
  expect(defaultPromptCap(request(limit, { output }))).toBe(cap)
})

it.each([
  [0, { keepPrompt: 8030, droppedPrompt: 0, percent: 110.5, status: 'over' }],
  [7168, { keepPrompt: 7168, droppedPrompt: 862, roomForOutput: 1024, remaining: 0, status: 'tight' }],
  [99999, { keepPrompt: 8030, droppedPrompt: 0, status: 'over' }],
])('tells what vLLM keeps of a long prompt with a cap of %d', (cap, expected) => {
  // The prompt is 11 + 8000 + 19 = 8030 tokens; with 1024 for the answer, 9054 of 8192 are 110.5
  // percent. A cap of 7168 leaves exactly 1024.
  const budget = toVllmBudget(request(8192, { history: 8000, output: 1024 }), cap)
  expect({ ...budget, percent: Math.round(budget.percent * 10) / 10 }).toMatchObject(expected)
})
