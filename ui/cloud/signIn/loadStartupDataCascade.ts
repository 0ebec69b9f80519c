import { logDebug } from '#ui/core/log/log.ts'
import { useConversationTextProjectsStore } from '#ui/data/projects/conversationTextProjectsStore.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'

export type CascadeStatus = 'fetching-projects' | 'fetching-providers'

/** Loads anew what the first screens need, one after the other. A step that fails is left out. */
export async function loadStartupDataCascade(onStatusChange: (status: CascadeStatus) => void): Promise<void> {
  const steps: [CascadeStatus, () => Promise<unknown>][] = [
    ['fetching-projects', () => useConversationTextProjectsStore().forceLoadProjects()],
    ['fetching-providers', () => useLanguageModelsRegistryStore().loadLanguageModels(true)],
  ]
  for (const [status, load] of steps) {
    onStatusChange(status)
    await load().catch(error => logDebug('[DATA-CASCADE] Failed in "%s":', status, error))
  }
}
