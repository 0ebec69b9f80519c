import { createOrder } from '#shared/createOrder.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { addLanguageModelProviders, fetchLanguageModelProvidersByProviderId, updateLanguageModelProviderById } from '#ui/models/records/languageModelProviders.ts'
import { readSecretsLock } from '#ui/models/records/providerSecrets.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { guardWorkspace } from '#ui/models/registry/workspaceGuard.ts'

interface EngineProvider {
  vendorId: string
  name: string
  /** Nothing while the engine is not installed. */
  findPort: () => number | undefined
}

async function check({ vendorId, name, findPort }: EngineProvider): Promise<void> {
  const port = findPort()
  const guard = guardWorkspace()
  const lock = await readSecretsLock()
  // A locked workspace shows no endpoints, and would lose its own.
  if (!port || !guard || (lock.isConfigured && !lock.key))
    return
  const [provider] = await fetchLanguageModelProvidersByProviderId(vendorId)
  // For this machine, also where the engine serves the network.
  const inferenceEndpoint = `http://127.0.0.1:${port}`
  const assertMutationAllowed = () => {
    if (!guard.isCurrent())
      throw new Error('Another workspace is open by now')
  }
  assertMutationAllowed()
  if (provider?.extras?.inferenceEndpoint === inferenceEndpoint)
    return
  // Only changes the address: all else belongs to the user.
  if (provider)
    await Result.orThrow(updateLanguageModelProviderById(provider.id, { extras: { ...provider.extras, inferenceEndpoint } }, { assertMutationAllowed }))
  else
    await Result.orThrow(addLanguageModelProviders([{ providerId: vendorId, name, extras: { inferenceEndpoint } }]))
  await useLanguageModelsRegistryStore().loadLanguageModels(true)
}

/**
 * For an engine that lists its own models: makes the open workspace's provider lead to where the engine is now.
 * One check after the other, so that no two add the provider.
 */
export function createProviderKeeper(provider: EngineProvider): () => Promise<void> {
  const inOrder = createOrder()
  return () => inOrder(() => Result.from(() => check(provider)))
    .then(({ unwrap }) => unwrap(undefined, error => logWarn(`The provider of ${provider.name} was not checked:`, error)))
}
