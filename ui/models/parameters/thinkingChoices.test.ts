/*
 * Pins down which thinking efforts are offered for each vendor and model, and what replaces one
 * that is not offered. Efforts are compared as one line of short names, so their order is checked
 * as well.
 */
import { expect, it } from 'vitest'
import { replaceThinkingEffort, thinkingChoices } from './thinkingChoices.ts'

/**
 * Turns ['no-thinking', 'deep-thinking'] into "no deep", which keeps the table readable.
 */
const shorten = (choices: string[]) => choices.map(choice => choice.replace('-thinking', '')).join(' ')

// The third column is what the provider advertises, and there undefined differs from an empty
// list. For deepseek, undefined brings the usual low, high and max, while [] leaves only "no
// default". Advertised order is kept too: high, low, medium gives "deep light", with medium
// dropped.
it.each([
  ['openai', 'my-model', undefined, 'no minimal light moderate deep very-deep default'],
  ['azure', 'my-model', undefined, 'no light moderate deep default'],
  ['openaiCompatible', 'my-model', ['high', 'low'], 'light deep default'],
  ['zivuCliProxy-codex', 'my-model', undefined, 'no light moderate deep default'],
  ['zivuCliProxy-codex', 'my-model', ['xhigh'], 'very-deep default'],
  ['openRouter', 'my-model', undefined, 'no light moderate deep default exclude'],
  ['openRouter', 'my-model', ['high', 'low'], 'light moderate deep default exclude'],
  ['llamacpp', 'my-model', undefined, 'default no'],
  ['vornRemote', 'my-model', undefined, 'no default'],
  ['amazonBedrock', 'us.anthropic.claude-3-7-sonnet', undefined, 'no light moderate deep default'],
  ['amazonBedrock', 'amazon.nova', undefined, 'default'],
  ['googleGenerative', 'gemini-2.5-pro', undefined, 'light moderate deep dynamic default'],
  ['googleGenerative', 'gemini-2.5-flash', undefined, 'no light moderate deep dynamic default'],
  ['googleGenerative', 'gemini-3.1-pro', undefined, 'light moderate deep default'],
  ['googleGenerative', 'gemini-4-argon', undefined, 'light moderate deep default'],
  ['googleGenerative', 'gemini-4-pro', undefined, 'default'],
  ['anthropic', 'claude', undefined, 'no light moderate deep default'],
  ['anthropic', 'claude-fable-5-1', undefined, 'light moderate deep default'],
  ['deepseek', 'deepseek-v4', ['high', 'low', 'medium'], 'no deep light default'],
  ['deepseek', 'deepseek-v4', [], 'no default'],
  ['deepseek', 'deepseek-v4', undefined, 'no light deep max default'],
  ['groq', 'openai/gpt-oss-20b', undefined, 'light moderate deep default'],
  ['groq', 'qwen/qwen3-32b', undefined, 'no default'],
  ['xai', 'grok-4.7', undefined, 'light moderate deep very-deep default'],
  ['xai', 'grok-4', undefined, 'default'],
  ['lmStudio', 'gpt-oss', undefined, 'default'],
  ['lmStudio', 'qwen3', ['none', 'low'], 'no light default'],
  ['mlxRemote', 'qwen3', undefined, 'default'],
])('offers for %s %s with %j', (vendorId, modelId, advertisedEfforts, expected) => {
  expect(shorten(thinkingChoices({ vendorId, modelId, advertisedEfforts }))).toBe(expected)
})

it('replaces what a model cannot do by what comes nearest', () => {
  // Works out the choices for the same vendor and model that it then passes on, as
  // replaceThinkingEffort expects the two to belong together.
  const replace = (vendorId: string, modelId: string, effort: 'no-thinking' | 'very-deep-thinking') =>
    replaceThinkingEffort(effort, thinkingChoices({ vendorId, modelId }), { vendorId, modelId })
  // This model cannot stop thinking, so its lowest level, low, takes over.
  expect(replace('googleGenerative', 'gemini-3.1-pro', 'no-thinking')).toBe('light-thinking')
  // Without named levels there is no lowest one to take, so the default remains.
  expect(replace('googleGenerative', 'gemini-2.5-pro', 'no-thinking')).toBe('default-thinking')
  // The nearest-level rule is for googleGenerative alone; elsewhere an effort that is not offered
  // becomes the default.
  expect(replace('llamacpp', 'my-model', 'very-deep-thinking')).toBe('default-thinking')
})
