/*
 * Checks how byte counts are written, from missing ones to those beyond the largest unit.
 */
import { expect, it } from 'vitest'
import { formatByteSize } from './byteSize.ts'

// The unit is chosen before rounding: 999_999 is 999.999 KB and becomes "1000.0 KB".
it.each([
  [0, undefined, '0 B'],
  [undefined, undefined, '0 B'],
  [Number.NaN, undefined, '0 B'],
  [0.5, undefined, '0.5 B'],
  [999, undefined, '999.0 B'],
  [1000, undefined, '1.0 KB'],
  [999_999, undefined, '1000.0 KB'],
  [1_000_000, undefined, '1.0 MB'],
  [1_000_000_000, undefined, '1.0 GB'],
  [5e15, undefined, '5000.0 TB'],
  [1536, 2, '1.54 KB'],
])('writes %s bytes with %s decimals as %s', (count, decimals, text) => {
  expect(formatByteSize(count, decimals)).toBe(text)
})
