/*
 * Checks how a model id is split from its reasoning level: an unknown level or an absent model
 * leaves the id whole, and blank text gives null twice.
 */
import { expect, it } from 'vitest'
import { parseLegacyCodexRuntimeModelId } from './reasoningLevels.ts'

it.each([
  ['gpt-5 [High]', 'gpt-5', 'high'],
  ['openai/gpt-5[low]', 'openai/gpt-5', 'low'],
  ['openai/gpt-5/medium', 'openai/gpt-5', 'medium'],
  ['openai/gpt-5', 'openai/gpt-5', null],
  ['gpt-5[fast]', 'gpt-5[fast]', null],
  ['/high', '/high', null],
  ['  ', null, null],
])('reads "%s"', (modelId, normalizedModelId, reasoningValue) => {
  expect(parseLegacyCodexRuntimeModelId(modelId)).toEqual({ normalizedModelId, reasoningValue })
})
