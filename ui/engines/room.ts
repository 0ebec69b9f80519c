/*
 * Declares what the engines add to the app: settings pages with their search entries, dialogs, a
 * menu for providers and, only when running as the app, commands, start-up tasks and answers. It
 * is mostly data; functions stand where a value depends on the current state or where code should
 * load late. Start-up tasks import their module first and then call its start function. The paths
 * that commands open repeat the keys of the settings pages, so a renamed key has to be renamed
 * there too.
 */
import type { Room } from '#ui/core/room.ts'
import { CODING_SERVICES } from '#shared/engines/cliProxy.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone } from '#ui/core/notices/toast.ts'
import { localInstallProgress } from '#ui/models/discovery/installActivity.ts'
import { engineAnswers } from './engineAnswers.ts'
import { engineLooks } from './engineLooks.ts'
import { useLlamaCppServiceStore } from './llamaCpp/llamaCppServiceStore.ts'
import { localAICommands } from './localAI/localAICommands.ts'
import { isMLXOffered } from './mlx/isMLXOffered.ts'
import { mlxCommands } from './mlx/mlxCommands.ts'
import { remoteModelsMenu } from './remoteModels/openRemoteModels.ts'
import { openEngine } from './settings/openEngine.ts'

/** Programs of this machine that run models, and the models that they have. The desktop process runs them. */
export const engines: Room = {
  name: 'engines',
  settings: [{
    key: 'local-engines',
    order: 15,
    label: 'studio3.settings.navigation.localEngines',
    // A function, because the open engine changes while the app runs. With an engine open the
    // subtitle is that engine's own text, otherwise the general description of the page.
    subtitle: () => openEngine.value ? engineLooks[openEngine.value].about : 'studio3.settings.search.entries.localEngines.description',
    icon: 'tabler:engine',
    group: 'providersAndEngines',
    isDesktopOnly: true,
    isWide: true,
    // The import runs when the function is called, so the page's code is not loaded along with
    // this declaration. A static import at the top would undo that.
    body: () => import('./settings/LocalEnginesSettings.vue'),
    searchEntries: [
      {
        id: 'health',
        title: 'studio3.settings.search.entries.localEngines.title',
        description: 'studio3.settings.search.entries.localEngines.description',
        // Where MLX is not offered, the empty array adds nothing and the words are Ollama,
        // LLaMA.cpp and GGUF. The same flag decides below whether MLX has a start-up task.
        words: () => ['Ollama', ...isMLXOffered ? ['MLX'] : [], 'LLaMA.cpp', 'GGUF'],
      },
      { id: 'endpoint', title: 'sharedService.endpoint.title' },
      { id: 'models-path', title: 'sharedService.modelsPath.title' },
      { id: 'parallel-chats', title: 'localAI.parallel.title', description: 'localAI.parallel.description' },
      { id: 'loaded-models', title: 'localAI.loaded.title', description: 'localAI.loaded.description' },
      { id: 'port', title: 'localAI.port.title' },
      { id: 'threads', title: 'llamaCpp.threads.title', description: 'llamaCpp.threads.description' },
      { id: 'parallel', title: 'llamaCpp.parallel.title', description: 'llamaCpp.parallel.description' },
      { id: 'network-access', title: 'sharedService.configs.networkAccess.title' },
      { id: 'origins', title: 'sharedService.configs.origins.title', description: 'sharedService.configs.origins.description' },
      { id: 'studio-access', title: 'sharedService.configs.studioAccess.title' },
      { id: 'logs', title: 'sharedService.configs.logs.title', description: 'sharedService.configs.logs.description' },
      { id: 'keep-alive', title: 'sharedService.modelConfigs.keepAlive.title', description: 'sharedService.modelConfigs.keepAlive.description' },
    ],
  }, {
    key: 'zivu-cli-proxy',
    order: 17,
    label: 'settings.zivuCliProxy.title',
    subtitle: 'settings.zivuCliProxy.subtitle',
    icon: 'IconZivu',
    group: 'providersAndEngines',
    isDesktopOnly: true,
    // Loaded on demand like the other pages. The ids of the search entries repeat between pages,
    // "health" and "port" for example, so an id is unique only within its page.
    body: () => import('./cliProxy/settings/CLIProxySettings.vue'),
    searchEntries: [
      { id: 'health', title: 'settings.zivuCliProxy.title', description: 'settings.zivuCliProxy.setup.description', words: () => ['CLIProxyAPI'] },
      { id: 'endpoint', title: 'settings.zivuCliProxy.endpoint.title', description: 'settings.zivuCliProxy.endpoint.installed', words: () => [t('apiKey')] },
      { id: 'auth-path', title: 'settings.zivuCliProxy.authPath.title' },
      { id: 'port', title: 'settings.zivuCliProxy.configs.port', description: 'settings.zivuCliProxy.configs.portDescription' },
      { id: 'retries', title: 'settings.zivuCliProxy.configs.retries', description: 'settings.zivuCliProxy.configs.retriesDescription' },
      {
        id: 'network-access',
        title: 'settings.zivuCliProxy.configs.enableNetworkAccess',
        description: 'settings.zivuCliProxy.configs.enableNetworkAccessHelp',
      },
      { id: 'logs', title: 'settings.zivuCliProxy.configs.captureLogs', description: 'settings.zivuCliProxy.configs.captureLogsHelp' },
      {
        id: 'auth',
        title: 'settings.zivuCliProxy.authStatus.title',
        description: 'settings.zivuCliProxy.authStatus.description',
        // Taken from the shared list of services, so a service added there can be searched for
        // without a change here.
        words: () => Object.values(CODING_SERVICES),
      },
    ],
  }, {
    key: 'local-models',
    order: 5,
    label: 'modelHub.localModels.title',
    icon: 'tabler:device-desktop-down',
    group: 'models',
    isDesktopOnly: true,
    isWide: true,
    // This page has a progress beside its body, which comes from the install activity of the
    // models and not from this declaration.
    body: () => import('./localModels/LocalModelsSettings.vue'),
    progress: localInstallProgress,
    searchEntries: [{
      id: 'local-models',
      title: 'studio3.settings.search.entries.localModels.title',
      description: 'studio3.settings.search.entries.localModels.description',
      // These are literal words and not translation keys. A word that depends on the language goes
      // through t, as the one for the API key does above.
      words: () => ['GGUF', 'Hugging Face', 'Ollama'],
    }],
  }],
  dialogs: [() => import('./EngineDialogs.vue')],
  providerMenu: [remoteModelsMenu],
  ...isRunningAsApp && {
    commands: [
      {
        name: 'openLlamaCppSettings',
        section: 'settings',
        icon: 'IconLlamaCpp',
        keywords: ['llama', 'gguf', 'engine'],
        to: '/settings/local-engines?engine=llamacpp',
      },
      {
        name: 'openLlamaCppModels',
        section: 'settings',
        icon: 'IconLlamaCpp',
        keywords: ['llama', 'gguf', 'local models'],
        to: '/settings/local-models?engine=llamacpp',
      },
      {
        name: 'openZivuCLIProxySettings',
        section: 'settings',
        icon: 'IconZivu',
        keywords: ['cli proxy', 'subscription', 'claude code', 'codex'],
        to: '/settings/zivu-cli-proxy',
      },
      {
        name: 'updateLlamaCpp',
        section: 'desktop',
        icon: 'ph:file-cpp',
        keywords: ['update llama.cpp', 'update llamacpp', 'gguf service update'],
        // Asks the store at each call instead of once, so the command can appear after an
        // installation without a restart.
        isVisible: () => useLlamaCppServiceStore().isInstalled,
        // The setup store is imported only when the command runs. The update is not awaited: the
        // notice tells that it has started, and says nothing about how it ends.
        async execute() {
          const { useLlamaCppSetupStore } = await import('./llamaCpp/llamaCppSetupStore.ts')
          useLlamaCppSetupStore().forceUpdateLlamaCppService()
          tellDone(t('commandPalette.commands.updateLlamaCpp.started'))
        },
      },
      ...localAICommands,
      ...mlxCommands,
    ],
    startUp: {
      'Local AI': () => import('./localAI/startLocalAI.ts').then(m => m.startLocalAI()),
      ...isMLXOffered && { MLX: () => import('./mlx/startMLX.ts').then(m => m.startMLX()) },
      'llama.cpp': () => import('./llamaCpp/startLlamaCpp.ts').then(m => m.startLlamaCpp()),
      'CLI proxy': () => import('./cliProxy/startCLIProxy.ts').then(m => m.startCLIProxy()),
    },
    answers: {
      // Answers with the imported object itself, so each call gets the same one and not a copy.
      localEngines: () => engineAnswers,
    },
  },
}
