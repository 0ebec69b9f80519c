/*
 * Runs the provider form against a test database, from preset to stored record, to show that the
 * listed models are saved when none is ticked.
 */
import { createPinia, setActivePinia } from 'pinia'
import { expect, it } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { fetchLanguageModelProviders } from '../records/languageModelProviders.ts'
import { useProviderForm } from './useProviderForm.ts'

it('adds all that a new server has told when nothing is ticked', async () => {
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
  const { state, takesAllModels, save } = useProviderForm({ id: '', name: 'Lab', metadata: { providerId: 'openaiCompatible' } })
  // With a valid address the check returns before it demands a key or a model, so the form can be
  // saved with none ticked.
  state.value.extras = { inferenceEndpoint: 'https://lab.example/v1' }
  expect(takesAllModels.value).toBe(true)
  expect(await save({ isSilent: true, hasChosenModels: false, listedModels: [{ id: 'one', label: 'One' }, { id: 'two', label: 'Two' }] })).toBe(true)
  expect((await fetchLanguageModelProviders()).unwrap()).toMatchObject([{ name: 'Lab', models: [{ id: 'one' }, { id: 'two' }] }])
})
