import type { LocalEngines } from '#ui/models/discovery/localEngines.ts'
import { ZIVU_CLI_PROXY_IPC_CHANNELS } from '#shared/channels/cliProxy.ts'
import { findCodingService } from '#shared/engines/cliProxy.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { useInstallJobsStore } from './jobs/installJobsStore.ts'
import { isMLXOffered } from './mlx/isMLXOffered.ts'

/** What other rooms learn of the engines, and ask them to do. */
export const engineAnswers: LocalEngines = {
  isLocalAIInstalled: () => import('./localAI/isLocalAIInstalled.ts').then(m => m.isLocalAIInstalled()),
  listMlxModels: async () => isMLXOffered ? (await import('./mlx/mlxEngine.ts')).listMLXModels() : [],
  normalizeZivuServiceName: name => findCodingService(name) ?? name.toLowerCase(),
  disconnectService: name => requireDesktopApi().sendAndReceive(ZIVU_CLI_PROXY_IPC_CHANNELS.DISCONNECT_SERVICE, name),
  uninstallModel: (modelId, provider) => import('./ollama/deleteOllamaModel.ts').then(m => m.deleteOllamaModel(modelId, provider)),
  findModelServer: provider => import('./modelServers.ts').then(m => m.findModelServer(provider)),
  activeInstallSummary: () => useInstallJobsStore().activeInstallSummary,
}
