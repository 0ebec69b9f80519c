import type { PersonaRow } from '#ui/data/schema/schema.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { displayNameOf } from '#ui/models/selector/modelSections.ts'

/** The model that a persona answers with instead of the chat's, if it has one. */
export function ownModelOf({ partialModelInfo: info }: Pick<PersonaRow, 'partialModelInfo'>): { label: string, isGone: boolean } | undefined {
  if (!info?.id || !info.providerId)
    return undefined
  const registry = useLanguageModelsRegistryStore()
  const reference = { modelId: info.id, providerId: info.providerId }
  const { model } = registry.findModelAndProvider(reference)
  return { label: model ? displayNameOf(model) : info.id, isGone: registry.isModelGone(reference) }
}
