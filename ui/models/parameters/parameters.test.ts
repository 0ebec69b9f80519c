/*
 * Checks presets, reply limits, metadata lookup, custom parameters, context sizes and typed
 * numbers. The preset tests run the store against a test database, with only the workspace store
 * replaced, so validation, saving and reloading are exercised together. The plain functions are
 * checked with tables of inputs and expected results.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { fetchLanguageModelConfig } from '#ui/data/modelConfigs/modelConfigs.ts'
import { saveLanguageModelConfig } from '../records/languageModelConfigs.ts'
import { findKeyProblem, readParameterValue } from './customParameter.ts'
import { useLanguageModelParamsPresetsStore } from './languageModelParamsPresetsStore.ts'
import { findModelMetadata, maxOutputTokensForClaudeModel } from './outputTokenLimits.ts'
import { readTypedNumber } from './readTypedNumber.ts'
import { saveContextSize } from './saveContextSize.ts'

// The id stays the same throughout, so the store's watcher does not fire and reloads come only
// from the calls made in a test.
vi.mock('#ui/data/workspaces/workspacesStore.ts', () => ({ useWorkspacesStore: () => ({ activeWorkspace: { id: 'here' } }) }))

describe('presets', () => {
  beforeEach(async () => {
    await openTestWorkspaceDb()
    // A new Pinia means a new store, with an empty list and nothing marked as loaded.
    setActivePinia(createPinia())
  })

  it('lists the built-in ones first, and replaces an own one of the same name', async () => {
    const store = useLanguageModelParamsPresetsStore()
    await store.loadLanguageModelParamsPresets()
    // This is the number of entries in the preset table; adding or removing one means adjusting it
    // here and below.
    expect(store.languageModelParamsPresets).toHaveLength(24)
    for (const temperature of [0.2, 0.9])
      expect((await store.saveLanguageModelParamsPreset({ name: 'Mine', value: { modelParams: { temperature } } })).isOk).toBe(true)
    // An array must also match in length, so this proves that the second save replaced the first
    // instead of adding a row.
    expect(store.languageModelParamsPresets.slice(24)).toMatchObject([{ name: 'Mine', value: { modelParams: { temperature: 0.9 } } }])

    await store.deleteLanguageModelParamsPreset(store.languageModelParamsPresets.at(-1)!.id)
    expect(store.languageModelParamsPresets).toHaveLength(24)
  })

  it('puts an own one in the place of a built-in one, until it is deleted', async () => {
    const store = useLanguageModelParamsPresetsStore()
    await store.saveLanguageModelParamsPreset({ name: 'Ollama 8K', value: { modelParams: { temperature: 0.2 } } })
    // A function, because every reload assigns a new array and each check must filter the current
    // one.
    const found = () => store.languageModelParamsPresets.filter(({ name }) => name === 'Ollama 8K')
    expect(found()).toMatchObject([{ value: { modelParams: { temperature: 0.2 } } }])
    await store.deleteLanguageModelParamsPreset(found()[0]!.id)
    // The 0.8 comes from the ready-made preset, which is back once no own preset has its name.
    expect(found()).toMatchObject([{ value: { modelParams: { temperature: 0.8 } } }])
  })

  it('refuses a value that no call could use', async () => {
    const store = useLanguageModelParamsPresetsStore()
    // The cast gets the text past the compiler, so that the schema check at run time is what
    // refuses it.
    expect((await store.saveLanguageModelParamsPreset({ name: 'Broken', value: { modelParams: 'hot' as never } })).isErr).toBe(true)
  })
})

it.each([
  ['claude-opus-4-1', 32_000],
  ['claude-sonnet-4-20250514', 64_000],
  ['us.anthropic.Claude-Opus-4-6-v1', 128_000],
  ['claude-3-5-haiku-latest', 8192],
  ['claude-3-haiku-20240307', 4096],
  ['claude-opus-5-5', 128_000],
  ['gpt-4o', undefined],
])('knows how long a reply of %s can be', (modelId, limit) => {
  // claude-opus-4-1 fits no part of the first two groups and gets 32,000 from the third.
  // claude-opus-5-5 fits no group at all, so its limit comes from the catalogue.
  expect(maxOutputTokensForClaudeModel(modelId)).toBe(limit)
})

it.each([
  ['GPT-4o', 'gpt-4o'],
  ['llama-3', 'meta/llama-3'],
  ['mistral.large', 'vendor/Mistral-Large'],
  ['o9', 'openai/o9-mini'],
  ['unknown', undefined],
  ['', undefined],
])('finds what is known of %s', (modelId, expected) => {
  const keys = ['gpt-4o', 'meta/llama-3', 'vendor/Mistral-Large', 'openai/o9-mini']
  // Each key is its own value, so the result names the entry that was found. "o9" gets there only
  // by the last resort, being part of openai/o9-mini.
  expect(findModelMetadata(modelId, Object.fromEntries(keys.map(key => [key, key])))).toBe(expected)
})

it('reads a custom parameter as what it says', () => {
  // The blank is trimmed to an empty text, which is not JSON and therefore stays text.
  expect(['0.5', 'true', '{"a":1}', 'low', ' '].map(readParameterValue)).toEqual([0.5, true, { a: 1 }, 'low', ''])
  expect(['', 'temperature', 'seed', 'other'].map(key => findKeyProblem(key, { seed: 1 })?.split('.').at(-1))).toEqual(['keyRequired', 'reserved', 'exists', undefined])
})

it('keeps a model\'s other settings when its context size is saved', async () => {
  await openTestWorkspaceDb()
  const model = { id: 'm', providerId: 'p' }
  // The stored 4096 must differ from the new size, since saveContextSize writes nothing when they
  // are equal.
  await saveLanguageModelConfig({ modelId: 'm', providerId: 'p', value: { modelParams: { temperature: 1, numCtx: 4096 }, thinkingConfig: { thinkingEffort: 'no-thinking' } } })
  expect((await saveContextSize(model, 8192)).isOk).toBe(true)
  expect((await fetchLanguageModelConfig({ modelId: 'm', providerId: 'p' })).unwrap()?.value).toEqual({ modelParams: { temperature: 1, numCtx: 8192 }, thinkingConfig: { thinkingEffort: 'no-thinking' } })
})

it.each<[string, boolean, number | undefined]>([
  ['0,2', false, 0.2],
  ['16,000', true, 16000],
  ['16.000', true, 16000],
  ['1 048 576', true, 1048576],
  ['1.5', true, 1.5],
  ['much', false, undefined],
])('reads "%s" as it is meant', (text, isWhole, expected) => {
  // "16.000" has three digits behind the point and counts as grouped; "1.5" does not, so it stays
  // a fraction even where whole numbers are expected.
  expect(readTypedNumber(text, isWhole)).toBe(expected)
})
