/*
 * Checks that one hub file is found under either name it may have on the server.
 */
import { expect, it } from 'vitest'
import { findOllamaModel } from './findOllamaModel.ts'

const ids = ['m-Q4:latest', 'hf.co/acme/Tiny:m-Q8.gguf', 'tiny:1b']

it.each([
  ['acme/Tiny/m-Q4.gguf', 'm-Q4:latest'],
  ['acme/Tiny/m-Q8.gguf', 'hf.co/acme/Tiny:m-Q8.gguf'],
  ['other/Tiny/m-Q8.gguf', undefined],
  ['tiny:1b', 'tiny:1b'],
  ['tiny', undefined],
])('finds %s by the name that whoever fetched it gave it: %s', (reference, id) => {
  // A bare `tiny` must not find `tiny:1b`: a missing tag does not stand for any tag.
  expect(findOllamaModel({ models: ids.map(id => ({ id })) as never }, reference)).toBe(id)
})
