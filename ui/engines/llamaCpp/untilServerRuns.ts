import { useLanguageModelInfoStore } from '#ui/chat/split/languageModelInfoStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useLlamaCppServiceStore } from './llamaCppServiceStore.ts'
import { isManagedLlamaCppProvider } from './managedProvider.ts'

/** A prompt waits while the server of its model starts. One that is stopped stays so, and the reply says it. */
export async function untilServerRuns(splitId: string): Promise<void> {
  const { providerId } = useLanguageModelInfoStore(splitId).languageModelInfo.modelInfo ?? {}
  const provider = useLanguageModelsRegistryStore().savedLanguageModelsProviders.find(({ id }) => id === providerId)
  if (provider && isManagedLlamaCppProvider(provider))
    await useLlamaCppServiceStore().untilSettled()
}
