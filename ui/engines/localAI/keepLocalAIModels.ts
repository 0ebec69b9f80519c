import { logWarn } from '#ui/core/log/log.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { guardWorkspace } from '#ui/models/registry/workspaceGuard.ts'
import { findLocalAIProvider } from './localAIProvider.ts'
import { useLocalAIServiceStore } from './localAIServiceStore.ts'

/** Writes what the engine lists to its provider, so that its models are there also while it is stopped. */
export async function keepLocalAIModels(): Promise<void> {
  const registry = useLanguageModelsRegistryStore()
  const guard = guardWorkspace()
  const provider = findLocalAIProvider()
  const record = registry.savedLanguageModelsProviders.find(({ id }) => id === provider?.id)
  const hasAnswered = useLocalAIServiceStore().isRunning && !registry.findUnansweredProviders().some(({ id }) => id === record?.id)
  // An empty list may come from an engine that is being removed: what the user has changed of its models stays for the next installation.
  if (!guard || !provider?.models.length || !record || !hasAnswered || provider.metadata.extras.placeholder)
    return
  const known = record.models ?? []
  const isSame = known.length === provider.models.length && provider.models.every(({ id }) => known.some(entry => entry.id === id))
  if (isSame)
    return
  const models = provider.models.map(({ id }) => known.find(entry => entry.id === id) ?? { id, label: id })
  const assertMutationAllowed = () => {
    if (!guard.isCurrent())
      throw new Error('Another workspace is open by now')
  };
  (await registry.updateLanguageModelProvider(record.id, { models }, { assertMutationAllowed }))
    .unwrap(undefined, error => logWarn('The models of Local AI were not kept', error))
}
