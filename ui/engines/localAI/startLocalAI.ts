import { useEventBus } from '@vueuse/core'
import { watch } from 'vue'
import { BUS_MESSAGES } from '#ui/core/bus.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { useHubDownloadsStore } from '../ollama/hubDownloadsStore.ts'
import { checkLocalAIModels } from './checkLocalAIModels.ts'
import { keepLocalAIModels } from './keepLocalAIModels.ts'
import { ensureLocalProviderIfMissing, findLocalAIProvider } from './localAIProvider.ts'
import { useLocalAIServiceStore } from './localAIServiceStore.ts'
import { useLocalAISetupStore } from './localAISetupStore.ts'

/** Called once per page: listens to the desktop process, and keeps the workspace's provider in step. */
export async function startLocalAI(): Promise<void> {
  const service = useLocalAIServiceStore()
  useLocalAISetupStore().listen()
  const downloads = useHubDownloadsStore()
  downloads.listen(checkLocalAIModels)
  useEventBus(BUS_MESSAGES.SYNC_ENCRYPTION_STATUS).on(() => void ensureLocalProviderIfMissing())
  watch(findLocalAIProvider, () => void keepLocalAIModels())
  await service.refresh()
  const wasStarting = service.info?.isStarting
  await service.untilSettled()
  // While the engine was still starting, its models could not be listed.
  await (wasStarting ? checkLocalAIModels() : ensureLocalProviderIfMissing())
  await useLanguageModelsRegistryStore().ensureInferenceProvidersReady()
  downloads.showInterrupted()
}
