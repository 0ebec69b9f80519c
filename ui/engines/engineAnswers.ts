import type { LocalEngines } from '#ui/models/discovery/localEngines.ts'
import { Result } from '#ui/core/result.ts'
import { useInstallJobsStore } from './jobs/installJobsStore.ts'

const missing = async (): Promise<Result<never>> => Result.err(new Error('This engine cannot be installed yet'))

/** What other rooms learn of the engines, and ask them to do. */
export const engineAnswers: LocalEngines = {
  isLocalAIInstalled: async () => false,
  isLocalAIServiceRunning: () => false,
  listMlxModels: async () => [],
  normalizeZivuServiceName: name => name.toLowerCase(),
  disconnectService: async () => undefined,
  uninstallModel: (modelId, provider) => import('./deleteOllamaModel.ts').then(m => m.deleteOllamaModel(modelId, provider)),
  activeInstallSummary: () => useInstallJobsStore().activeInstallSummary,
  startLocalAISetup: missing,
  startMLXSetup: missing,
  startLlamaCppSetup: setup => import('./llamaCpp/llamaCppSetupStore.ts').then(m => m.useLlamaCppSetupStore().startLlamaCppSetup(setup)),
}
