import type { Room } from '#ui/core/room.ts'
import { useModelPrices } from './assets/useModelPrices.ts'
import { useLanguageModelsRegistryStore } from './registry/languageModelsRegistryStore.ts'
import { offerIconFinder } from './squad/useIconFinder.ts'

/** Model providers, their models, and which model does which task. */
export const models: Room = {
  name: 'models',
  pages: [{ path: '/welcome', name: 'welcome', page: () => import('./firstRun/WelcomePage.vue') }],
  settings: [
    { key: 'model-providers', order: 10, label: 'modelHub.languageModelsProviders.title', subtitle: 'modelHub.languageModelsProviders.subtitle', icon: 'tabler:apps', group: 'providersAndEngines', body: () => import('./providerList/ProvidersSettings.vue'), searchEntries: ['modelProviders'] },
    { key: 'model-squad', order: 10, label: 'modelSquad.title', icon: 'tabler:topology-star', group: 'models', body: () => import('./squadSettings/ModelSquadSettings.vue'), searchEntries: ['modelSquad'] },
  ],
  squadTasks: ['iconFinder'],
  dialogs: [() => import('./ModelDialogs.vue')],
  startUp: {
    'icon finder': offerIconFinder,
    'models': async () => {
      const registry = useLanguageModelsRegistryStore()
      await registry.loadActiveModel()
      await registry.refreshLocalFetchableProviderModels({ reloadProviders: false })
    },
    'model prices': async () => {
      const { load, refresh } = useModelPrices()
      // A first start without the network has the prices that the program brought along; the log says so.
      await load().then(refresh, () => {})
    },
  },
}
