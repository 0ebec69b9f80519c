import { registerRoutes } from '#ui/core/routes.ts'
import { onStartUp } from '#ui/core/startUp.ts'
import { useModelPrices } from './assets/useModelPrices.ts'
import { useLanguageModelsRegistryStore } from './registry/languageModelsRegistryStore.ts'
import { offerIconFinder } from './squad/useIconFinder.ts'

export function registerModels(): void {
  registerRoutes([{ path: '/welcome', name: 'welcome', page: () => import('./firstRun/WelcomePage.vue') }])
  offerIconFinder()
  onStartUp('models', async () => {
    const registry = useLanguageModelsRegistryStore()
    await registry.loadActiveModel()
    await registry.refreshLocalFetchableProviderModels({ reloadProviders: false })
  })
  onStartUp('model prices', async () => {
    const { load, refresh } = useModelPrices()
    // A first start without the network has the prices that the program brought along; the log says so.
    await load().then(refresh, () => {})
  })
}
