/*
 * Checks the formatted figures, their comparison and the omission of missing values.
 */
import { expect, it } from 'vitest'
import { responseFigures } from './responseFigures.ts'

it('compares with the reply before, where more or less is better', () => {
  const figures = responseFigures({
    current: { tokensPerSec: 41.2, timeToFirstResponseInSec: 0.5, completionTokens: 1200 },
    previous: { tokensPerSec: 38.2, timeToFirstResponseInSec: 0.25, completionTokens: 900 },
  })
  // 41.2 - 38.2 gives 3.0: below 10 a speed keeps one decimal, above it is rounded. Token counts
  // get no verdict.
  expect(figures.map(({ stat, change, isBetter }) => [stat, change, isBetter])).toEqual([
    ['41 tok/s', '3.0 tok/s', true],
    ['0.50 s', '0.25 s', false],
    ['1,200 tokens', undefined, undefined],
  ])
})

it('leaves out what a provider did not report', () => {
  // A reported 0 stays, but without completion tokens there is no total.
  expect(responseFigures({ current: { tokensPerSec: Number.NaN, promptTokens: 0 }, previous: null }).map(({ id }) => id)).toEqual(['promptTokens'])
  expect(responseFigures(null)).toEqual([])
})
