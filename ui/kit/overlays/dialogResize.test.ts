// @vitest-environment happy-dom
import { expect, it } from 'vitest'
import { resizeDialog } from './dialogResize.ts'

// The window of 1000 by 700 less the margin of 24 gives the upper limit of 976 by 676. With Shift,
// the larger way counts with its sign: 10 and -40 take 40 from both sides.
it.each([
  ['a pull to the right and down', 40, 10, false, [440, 310]],
  ['a pull with Shift grows both sides by the larger way', 40, 10, true, [440, 340]],
  ['a pull up with Shift shrinks both', 10, -40, true, [360, 260]],
  ['a dialog stays usable', -900, -900, false, [320, 220]],
  ['a dialog stays in the window', 900, 900, false, [976, 676]],
])('%s', (_, dx, dy, isProportional, [width, height]) => {
  expect(resizeDialog({ width: 400, height: 300 }, { dx, dy, isProportional }, { width: 1000, height: 700 })).toEqual({ width, height })
})
