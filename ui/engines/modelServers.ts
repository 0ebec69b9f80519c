/*
 * Tells the code that calls models which server on this machine stands behind a provider, and how
 * to deal with it. Each entry recognises its providers, waits until its service has settled and
 * says whether it runs; some add parameters or a limit for chats. `findModelServer` picks the
 * entry, and the live state stays in the services' stores.
 */
import type { ModelServer, ServedProvider } from '#ui/models/discovery/localEngines.ts'
import { Result } from '#ui/core/result.ts'
import { VENDOR_LOOKS } from '#ui/models/discovery/vendorLooks.ts'
import { isZivuCliProxyProvider } from '#ui/models/providers/providerKinds.ts'
import { useCLIProxyStore } from './cliProxy/cliProxyStore.ts'
import { engineLooks } from './engineLooks.ts'
import { useLlamaCppServiceStore } from './llamaCpp/llamaCppServiceStore.ts'
import { isManagedLlamaCppProvider, LLAMACPP_VENDOR_ID } from './llamaCpp/managedProvider.ts'
import { regenerateModelConfigs } from './llamaCpp/regenerateModelConfigs.ts'
import { LOCAL_AI_VENDOR_ID } from './localAI/localAIProvider.ts'
import { useLocalAIServiceStore } from './localAI/localAIServiceStore.ts'
import { MLX_VENDOR_ID } from './mlx/mlxProvider.ts'
import { useMLXServiceStore } from './mlx/mlxServiceStore.ts'

const LOCAL_ENGINES = 'studio3.settings.navigation.localEngines'

/**
 * Looks at the cause as well, since an outer error may hide the server's words: "Request failed"
 * with the cause "Model not found" matches.
 */
const lacksModel = (failure: unknown) => failure instanceof Error && /not found/i.test(`${failure.message} ${failure.cause}`)

/** The engines of this machine, for calls of their models. */
const modelServers: (ModelServer & { serves: (provider: ServedProvider) => boolean })[] = [{
  name: engineLooks.localai.label,
  section: LOCAL_ENGINES,
  serves: ({ metadata }) => metadata.providerId === LOCAL_AI_VENDOR_ID,
  untilSettled: () => useLocalAIServiceStore().untilSettled(),
  // When the state cannot be read, the server counts as running: an unanswered question is not
  // taken for a stopped server. The other entries do the same.
  isRunning: async () => (await useLocalAIServiceStore().refresh()).unwrap(({ serviceStatus }) => serviceStatus === 'running', () => true),
  modelParams() {
    const { keepAliveTimeout = 10, advancedConfigs } = useLocalAIServiceStore().info?.modelConfigs ?? {}
    // With no settings loaded this gives `keep_alive: '10m'`. The advanced settings are spread
    // last, so a `keep_alive` among them wins.
    return { keep_alive: `${keepAliveTimeout}m`, ...advancedConfigs }
  },
}, {
  name: engineLooks.mlx.label,
  section: LOCAL_ENGINES,
  serves: ({ metadata }) => metadata.providerId === MLX_VENDOR_ID,
  untilSettled: () => useMLXServiceStore().untilSettled(),
  isRunning: async () => (await useMLXServiceStore().refresh()).unwrap(({ serviceStatus }) => serviceStatus === 'running', () => true),
}, {
  name: engineLooks.llamacpp.label,
  section: LOCAL_ENGINES,
  // Goes by more than the vendor id, as a llama.cpp provider can also belong to a server that this
  // app does not manage.
  serves: ({ metadata }) => isManagedLlamaCppProvider(metadata),
  // The model's disk may have come after the server, which looks for files only when it is told to.
  untilSettled: async failure => await useLlamaCppServiceStore().untilSettled() || (lacksModel(failure) && (await Result.from(regenerateModelConfigs)).isOk),
  isRunning: async () => (await useLlamaCppServiceStore().refresh()).unwrap(({ serviceStatus }) => serviceStatus === 'running', () => true),
  // Undefined until the service info is loaded.
  chatsAtOnce: () => useLlamaCppServiceStore().info?.parallelSequences,
}, {
  name: VENDOR_LOOKS.zivuCliProxy.label,
  section: 'settings.zivuCliProxy.title',
  serves: ({ metadata }) => isZivuCliProxyProvider(metadata.providerId),
  untilSettled: () => useCLIProxyStore().untilSettled(),
  // The proxy's answer has another shape: a flag inside `info` instead of a `serviceStatus`.
  isRunning: async () => (await useCLIProxyStore().refresh()).unwrap(({ info }) => info.isRunning, () => true),
}]

/**
 * Gives undefined for a provider that none of the entries serves. Providers of other vendors do
 * not wait for the llama.cpp info.
 */
export async function findModelServer(provider: ServedProvider): Promise<ModelServer | undefined> {
  // This machine's server is recognised by its port, which has to be loaded first.
  if (provider.metadata.providerId === LLAMACPP_VENDOR_ID)
    await useLlamaCppServiceStore().ensureLlamaCppInfoLoaded()
  return modelServers.find(({ serves }) => serves(provider))
}
