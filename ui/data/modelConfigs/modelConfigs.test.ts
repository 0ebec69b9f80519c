/*
 * Checks how model configs are saved and copied, against a workspace database opened anew for each
 * test. Configs go in through the repository and come back mostly through
 * `fetchLanguageModelConfig`, so the wrapped lookup is tested along with the writes.
 */
import { beforeEach, expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { repoFetchAllLanguageModelConfigs, repoInsertLanguageModelConfig, repoMoveLanguageModelConfigsToProviderId } from './modelConfigRepository.ts'
import { fetchLanguageModelConfig } from './modelConfigs.ts'

beforeEach(openTestWorkspaceDb)

const temperature = (value: number) => ({ modelParams: { temperature: value } })

it('keeps one config a model, the last one saved', async () => {
  const [first] = await repoInsertLanguageModelConfig({ providerId: 'p', modelId: 'm', value: temperature(1), logo: 'a' })
  const [second] = await repoInsertLanguageModelConfig({ providerId: 'p', modelId: 'm', value: temperature(2), logo: null })
  // The other columns must equal those of the first row, so the second insert overwrites that row.
  // A logo of null clears 'a'.
  expect(second).toEqual({ ...first, value: temperature(2), logo: null })
  expect(await repoFetchAllLanguageModelConfigs()).toEqual([second])
  // A model without a config is a success that holds undefined, not an error.
  expect(await fetchLanguageModelConfig({ providerId: 'p', modelId: 'other' })).toMatchObject({ isOk: true, value: undefined })
})

it('copies the configs of a provider and keeps what only the target has', async () => {
  await repoInsertLanguageModelConfig({ providerId: 'old', modelId: 'm', value: temperature(1) })
  await repoInsertLanguageModelConfig({ providerId: 'old', modelId: 'n', value: temperature(3) })
  await repoInsertLanguageModelConfig({ providerId: 'new', modelId: 'm', value: temperature(2), logo: 'mine' })
  await repoMoveLanguageModelConfigsToProviderId({ sourceProviderId: 'old', targetProviderId: 'new' })
  const configOf = async (modelId: string) => (await fetchLanguageModelConfig({ providerId: 'new', modelId })).unwrap()
  // Both providers have 'm': the source's temperature 1 replaces 2, but its missing logo leaves
  // 'mine' in place.
  expect(await configOf('m')).toMatchObject({ value: temperature(1), logo: 'mine' })
  expect(await configOf('n')).toMatchObject({ value: temperature(3), logo: null })
})
