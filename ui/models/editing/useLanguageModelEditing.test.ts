/*
 * Tests the editing of a single model against a mocked registry store that collects each written
 * list instead of saving it. The registry offers two models, while the saved record holds only the
 * first, under a newer label. The written lists therefore show which source an entry was taken
 * from.
 */
import type { ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'
import type { RegistryModel } from '../providers/languageModelProvider.ts'
import { beforeEach, expect, it, vi } from 'vitest'
import { Result } from '#ui/core/result.ts'
import { useLanguageModelEditing } from './useLanguageModelEditing.ts'

/**
 * `vi.mock` is moved above the imports, so the object its factory uses must be hoisted as well.
 */
const registry = vi.hoisted(() => ({
  availableLanguageModelInferenceProviders: [] as { id: string, models: RegistryModel[], metadata: { providerId: string, extras: object } }[],
  savedLanguageModelsProviders: [] as { id: string, models: ProviderModelEntry[] }[],
  written: [] as ProviderModelEntry[][],
}))
vi.mock('../registry/languageModelsRegistryStore.ts', () => ({
  // The spread hands over the arrays as they are when the store is requested. Arrays assigned
  // afterwards would not reach the code under test.
  useLanguageModelsRegistryStore: () => ({
    ...registry,
    async updateLanguageModelProvider(_: string, { models }: { models: ProviderModelEntry[] }) {
      registry.written.push(models)
      return Result.ok()
    },
  }),
}))

function model(id: string, metadata: Partial<RegistryModel['metadata']> = {}): RegistryModel {
  return { id, name: id, providerId: 'lab', providerSpecificId: `lab::${id}`, metadata: { label: id, purpose: { text: true }, ...metadata } }
}
const models = [model('one', { useResponsesApi: 'yes' as never }), model('two', { isCustom: true, maxContextSize: 8192 })]

beforeEach(() => {
  registry.availableLanguageModelInferenceProviders = [{ id: 'lab', models, metadata: { providerId: 'azure', extras: {} } }]
  registry.savedLanguageModelsProviders = [{ id: 'lab', models: [{ id: 'one', label: 'Just renamed', chatTemplate: 'own' } as ProviderModelEntry] }]
  registry.written = []
})

it('changes one model and keeps the others as they are', async () => {
  const { handleEditModel, modelToEditInFlight, saveModelChanges, isModelEditDialogVisible } = useLanguageModelEditing()
  handleEditModel(models[1]!)
  Object.assign(modelToEditInFlight.value, { label: ' Second ', purpose: ['vision', 'text'] })
  await saveModelChanges()
  // `one` comes unchanged from the saved record. `two` is not saved there, so it is built from the
  // registry, with its label trimmed and streaming off because the chosen purposes lack it.
  expect(registry.written).toEqual([[
    { id: 'one', label: 'Just renamed', chatTemplate: 'own' },
    { id: 'two', label: 'Second', isCustom: true, purpose: { streaming: false, vision: true, text: true }, useResponsesApi: false, maxContextSize: 8192 },
  ]])
  expect(isModelEditDialogVisible.value).toBe(false)
})

it('lets a model of an earlier version stream on, which says nothing of it', async () => {
  const { handleEditModel, modelToEditInFlight, saveModelChanges } = useLanguageModelEditing()
  // `two` declares only `text`, from which the dialog derives streaming; saving then writes it out
  // as `true`.
  handleEditModel(models[1]!)
  modelToEditInFlight.value.label = 'Second'
  await saveModelChanges()
  expect(registry.written[0]![1]).toMatchObject({ label: 'Second', purpose: { text: true, streaming: true } })
})

it('writes nothing when the provider is no longer there, for its list would end up empty', async () => {
  const { handleEditModel, saveModelChanges, isModelEditDialogVisible } = useLanguageModelEditing()
  handleEditModel(models[0]!)
  // Emptied in place, since the store already handed out this very array.
  registry.availableLanguageModelInferenceProviders.length = 0
  await saveModelChanges()
  expect(registry.written).toEqual([])
  // A failed save leaves the dialog open, so the input is not lost.
  expect(isModelEditDialogVisible.value).toBe(true)
})
