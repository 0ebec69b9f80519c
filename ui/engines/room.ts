import type { Room } from '#ui/core/room.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tellDone } from '#ui/core/toast.ts'
import { engineAnswers } from './engineAnswers.ts'
import { useLlamaCppServiceStore } from './llamaCpp/llamaCppServiceStore.ts'
import { localInstallProgress } from './localModels/jobs/localInstallProgress.ts'

/** Programs of this machine that run models, and the models that they have. The desktop process runs them. */
export const engines: Room = {
  name: 'engines',
  settings: [{
    key: 'local-engines',
    order: 15,
    label: 'studio3.settings.navigation.localEngines',
    subtitle: 'llamaCpp.description',
    icon: 'tabler:engine',
    group: 'providersAndEngines',
    isDesktopOnly: true,
    isWide: true,
    body: () => import('./settings/LocalEnginesSettings.vue'),
    searchEntries: [
      { id: 'health', title: 'studio3.settings.search.entries.localEngines.title', description: 'studio3.settings.search.entries.localEngines.description', words: () => ['LLaMA.cpp', 'GGUF'] },
      { id: 'endpoint', title: 'sharedService.endpoint.title' },
      { id: 'models-path', title: 'sharedService.modelsPath.title' },
      { id: 'threads', title: 'llamaCpp.threads.title', description: 'llamaCpp.threads.description' },
      { id: 'parallel', title: 'llamaCpp.parallel.title', description: 'llamaCpp.parallel.description' },
      { id: 'network-access', title: 'sharedService.configs.networkAccess.title' },
      { id: 'origins', title: 'sharedService.configs.origins.title', description: 'sharedService.configs.origins.description' },
      { id: 'studio-access', title: 'sharedService.configs.studioAccess.title' },
      { id: 'logs', title: 'sharedService.configs.logs.title', description: 'sharedService.configs.logs.description' },
      { id: 'keep-alive', title: 'sharedService.modelConfigs.keepAlive.title', description: 'sharedService.modelConfigs.keepAlive.description' },
    ],
  }, {
    key: 'local-models',
    order: 5,
    label: 'modelHub.localModels.title',
    icon: 'tabler:device-desktop-down',
    group: 'models',
    isDesktopOnly: true,
    isWide: true,
    body: () => import('./localModels/LocalModelsSettings.vue'),
    progress: localInstallProgress,
    searchEntries: [{ id: 'local-models', title: 'studio3.settings.search.entries.localModels.title', description: 'studio3.settings.search.entries.localModels.description', words: () => ['GGUF', 'Hugging Face'] }],
  }],
  ...isRunningAsApp && {
    commands: [
      { name: 'openLlamaCppSettings', section: 'settings', icon: 'IconLlamaCpp', keywords: ['llama', 'gguf', 'engine'], to: '/settings/local-engines' },
      {
        name: 'updateLlamaCpp',
        section: 'desktop',
        icon: 'ph:file-cpp',
        keywords: ['update llama.cpp', 'update llamacpp', 'gguf service update'],
        isVisible: () => useLlamaCppServiceStore().isInstalled,
        async execute() {
          const { useLlamaCppSetupStore } = await import('./llamaCpp/llamaCppSetupStore.ts')
          useLlamaCppSetupStore().forceUpdateLlamaCppService()
          tellDone(t('commandPalette.commands.updateLlamaCpp.started'))
        },
      },
    ],
    startUp: { 'llama.cpp': () => import('./llamaCpp/startLlamaCpp.ts').then(m => m.startLlamaCpp()) },
    beforeSend: [splitId => import('./llamaCpp/untilServerRuns.ts').then(m => m.untilServerRuns(splitId))],
    answers: {
      localEngines: () => engineAnswers,
      parallelSequences: () => useLlamaCppServiceStore().info?.parallelSequences,
    },
  },
}
