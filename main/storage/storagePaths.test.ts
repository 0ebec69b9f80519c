/*
 * Checks that a name encoded for Windows is stored as expected and decodes to the same name, also
 * when it already begins with the prefix.
 */
import { expect, it } from 'vitest'
import { decodeWindowsPathSegment, encodeWindowsPathSegment } from './storagePaths.ts'

it.each([
  ['aux.png', '~vorn-path~aux.png'],
  ['a:b', '~vorn-path~a%3Ab'],
  ['name. ', '~vorn-path~name%2E%20'],
  ['50%.txt', '50%.txt'],
  ['console', 'console'],
  ['~vorn-path~x', '~vorn-path~~vorn-path~x'],
])('stores %j on Windows as %j and reads it back', (name, stored) => {
  expect(encodeWindowsPathSegment(name)).toBe(stored)
  expect(decodeWindowsPathSegment(stored)).toBe(name)
})
