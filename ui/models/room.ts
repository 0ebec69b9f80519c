/*
 * Describes the model part of the program as one object that the core reads through the Room type:
 * commands, a welcome page, settings, a project field and start-up work. Components and some
 * helpers sit behind dynamic imports, so their code is loaded on the first call and not along with
 * this module. The project field keeps its value under the form's id, where load writes it and
 * valuesOf reads it back.
 */
import type { Room } from '#ui/core/room.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { remoteInstallProgress } from './discovery/installActivity.ts'
import { findWayPastWelcome } from './firstRun/findWayPastWelcome.ts'
import { useProjectModel } from './parameters/projectModel.ts'
import { useLanguageModelsRegistryStore } from './registry/languageModelsRegistryStore.ts'
import { useModelPrices } from './usage/useModelPrices.ts'

/** Model providers, their models, and which model does which task. */
export const models: Room = {
  name: 'models',
  commands: [
    {
      name: 'openRemoteModels',
      icon: 'tabler:apps',
      keywords: ['providers', 'api key', 'connect'],
      to: '/settings/model-providers',
      shortcutId: 'navigation.open-remote-models',
    },
    {
      name: 'openLocalModels',
      icon: 'tabler:device-desktop',
      keywords: ['local', 'download'],
      to: '/settings/local-models',
      shortcutId: 'navigation.open-local-models',
    },
  ],
  pages: [{
    path: '/welcome',
    name: 'welcome',
    page: () => import('./firstRun/WelcomePage.vue'),
    // A path found by findWayPastWelcome wins. Without one, the desktop app goes on to its own
    // welcome page, and in a browser the undefined result lets the router open this page.
    beforeEnter: async () => await findWayPastWelcome() ?? (isRunningAsApp ? '/welcome-app' : undefined),
  }],
  settings: [
    {
      key: 'model-providers',
      order: 10,
      label: 'modelHub.languageModelsProviders.title',
      subtitle: 'modelHub.languageModelsProviders.subtitle',
      icon: 'tabler:apps',
      group: 'providersAndEngines',
      body: () => import('./providerList/ProvidersSettings.vue'),
      progress: remoteInstallProgress,
      searchEntries: [{
        id: 'model-providers',
        title: 'studio3.settings.search.entries.modelProviders.title',
        description: 'studio3.settings.search.entries.modelProviders.description',
        // A function, so that the text is looked up when the words are asked for and not once at
        // import, before a language may have been chosen.
        words: () => [t('modelHub.languageModelsProviders.providerForm.credentials.apiKey')],
      }, 'defaultModel'],
    },
    {
      key: 'model-squad',
      order: 10,
      label: 'modelSquad.title',
      icon: 'tabler:topology-star',
      group: 'models',
      body: () => import('./squadSettings/ModelSquadSettings.vue'),
      searchEntries: ['modelSquad'],
    },
  ],
  squadTasks: ['iconFinder'],
  projectFields: [{
    id: 'model',
    order: 5,
    component: () => import('./parameters/ProjectModelField.vue'),
    // A project without a model writes null, so a value left under the same form id does not show
    // up for it.
    load: (formId, project) => useProjectModel(formId).value = project?.modelInfo ?? null,
    valuesOf: async formId => ({ modelInfo: copyRecord(useProjectModel(formId).value) }),
  }],
  answers: { loadIconFinder: () => import('./squad/useIconFinder.ts').then(({ iconFinderForPicker }) => iconFinderForPicker()) },
  dialogs: [() => import('./ModelDialogs.vue')],
  restsOnArrival: [db => import('./squad/putSquadToRest.ts').then(m => m.putSquadToRest(db))],
  workspaceCopies: [{ id: 'providers', order: 30, label: 'modelHub.languageModelsProviders.title', isPreselected: true, tables: ['languageModelsProviders'] }],
  startUp: {
    'models': async () => {
      const registry = useLanguageModelsRegistryStore()
      // Awaited in turn: the refresh starts only after the active model has loaded, and does not
      // run if that load rejects.
      await registry.loadActiveModel()
      await registry.refreshLocalFetchableProviderModels({ reloadProviders: false })
    },
    'model prices': async () => {
      const { load, refresh } = useModelPrices()
      // If loading fails, as at a first start without the network, the program's own prices count. The log says so.
      await load().then(refresh, () => {})
    },
  },
}
