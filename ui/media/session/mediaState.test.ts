/*
 * Checks how stored session state is read when parts are missing or malformed, and which titles
 * prompts give.
 */
import { expect, it } from 'vitest'
import { deriveOutputTitle } from '../outputs/outputTitle.ts'
import { outputCount, readMediaState } from './mediaState.ts'

it('reads states of every version', () => {
  expect(readMediaState(null)).toMatchObject({ history: [], imagesPerModel: 1, promptInput: '' })
  const state = readMediaState({
    history: 'none',
    activeImageIds: ['a'],
    additionalContext: [{ id: '' }, null, { id: 'a', enabled: 1, source: 'elsewhere', videoFrameRole: 'middle' }, { id: 'b', enabled: true, source: 'history', videoFrameRole: 'end' }],
    keepLatestOutputOnlyInContext: 'yes',
  })
  expect(state).toMatchObject({ history: [], spotlightImageIds: ['a'], keepLatestOutputOnlyInContext: false })
  // The item with an empty id and the null are dropped. For 'a', only a strict true enables, an
  // unknown source becomes 'attachment', and the unknown role is left out.
  expect(state.additionalContext).toEqual([{ id: 'a', enabled: false, source: 'attachment' }, { id: 'b', enabled: true, source: 'history', videoFrameRole: 'end' }])
  // Zero and 'many' (NaN) are falsy and become 1, -2 is raised to 1, and 2.7 is rounded down to 2.
  expect([0, 'many', -2, '3', 2.7, undefined].map(outputCount)).toEqual([1, 1, 1, 3, 2, 1])
})

it.each([
  ['A cat on a red sofa, watercolor', 'Cat red sofa watercolor'],
  ['sunset', 'Sunset scene'],
  ['the image', 'The image scene'],
  ['Make an image of a dog\n\nReference these context assets:\n- Cat.png', 'Dog'],
  ['Ein Bär über den Dächern', 'Ein bär über den'],
  ['夕焼けの港', '夕焼けの港'],
  ['?!', 'Generated Output'],
])('"%s" gives "%s"', (prompt, title) => expect(deriveOutputTitle(prompt)).toBe(title))
