/*
 * Checks how a memory is found by id or title, and the text given when none is found.
 */
import { expect, it } from 'vitest'
import { findMemory } from './findMemory.ts'

/**
 * m0 has a title but no details, so "COFFEE " must skip it and reach m2.
 */
const memories = {
  detailsById: { m1: 'Oolong', m2: 'Espresso', m3: 'Two sugars' },
  titlesById: { m0: 'Coffee', m1: 'Favourite tea', m2: 'Coffee', m3: 'Coffee with sugar' },
}

// "toString" exists on every plain object's prototype and must still count as unknown.
it.each([
  [{ id: ' m1 ' }, 'Oolong'],
  [{ memory_id: 'm1', title: 'Coffee' }, 'Oolong'],
  [{ title: 'COFFEE ' }, 'Espresso'],
  [{ memoryTitle: 'sugar' }, 'Two sugars'],
  [{ title: 'My favourite tea in the morning' }, 'Oolong'],
  [{ id: 'toString' }, 'No user persona memory found for "toString". Available memories: m1 (Favourite tea), m2 (Coffee), m3 (Coffee with sugar)'],
  [{}, 'Provide a memory identifier. Available memories: m1 (Favourite tea), m2 (Coffee), m3 (Coffee with sugar)'],
])('answers %o', (input, text) => {
  expect(findMemory(memories, input)).toBe(text)
})
