/*
 * Gives one counter the statuses of two files in turn.
 */
import { expect, it } from 'vitest'
import { createPullCount } from './pullCount.ts'

it('hardly goes back when the next file of a model begins', () => {
  const count = createPullCount()
  // The third status makes it 990 of 1000 bytes, so 100 percent falls to 99.
  const told = [{ digest: 'weights', total: 990, completed: 495 }, { digest: 'weights', total: 990, completed: 990 }, { digest: 'template', total: 10 }, { digest: 'template', total: 10, completed: 10 }]
  expect(told.map(file => count(file).percent)).toEqual([50, 100, 99, 100])
})
