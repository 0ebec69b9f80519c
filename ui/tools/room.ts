/*
 * Declares what the tools area adds to the program: commands, pages, settings, start-up work,
 * request steps, composer parts and message contexts. Nearly everything is a function around a
 * dynamic `import()`, so the code behind an entry is loaded when that entry is first called, not
 * with this object. `namedSources` is imported directly because its callers need an answer at
 * once. Several entries depend on `isRunningAsApp`, which is read once, while the object is built.
 */
import type { Room } from '#ui/core/room.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { namedSources } from './message/namedSources.ts'

/**
 * Both callbacks of the project field go through here. A module is evaluated once however often it
 * is imported, so loading and reading a form's values meet the same module state.
 */
const ofProject = () => import('./composer/projectTools.ts')

/** Programs and services that models use, and current data that is sent with prompts. */
export const tools: Room = {
  name: 'tools',
  commands: [
    { name: 'openTools', icon: 'IconToolbox', keywords: ['tools', 'mcp'], to: '/toolbox', shortcutId: 'navigation.open-toolbox' },
    { name: 'openToolsets', icon: 'tabler:tools', keywords: ['toolsets', 'mcp'], to: '/toolbox/toolsets', shortcutId: 'navigation.open-toolsets-tab' },
    {
      name: 'openLiveContexts',
      icon: 'IconLiveContext',
      keywords: ['live', 'api', 'data'],
      to: '/toolbox/live-contexts',
      shortcutId: 'navigation.open-live-contexts-tab',
    },
  ],
  pages: [
    { path: '/toolbox/:section(tools|toolsets|live-contexts)?/:item?', page: () => import('./toolbox/ToolboxStudio.vue'), layout: 'panel' },
    { path: '/pellore', page: () => import('./companion/PellorePage.vue'), layout: 'single' },
  ],
  footer: [{ id: 'toolbox', order: 70, label: 'toolbox.title', icon: 'IconToolbox', route: '/toolbox' }],
  settings: [{
    key: 'remote-tools',
    order: 10,
    label: 'settings.remoteToolsConnector.title',
    icon: 'tabler:device-desktop-cog',
    group: 'integrations',
    isDesktopOnly: true,
    // The search entries beside this are plain keys, so they can be read without loading the
    // settings component.
    body: () => import('./companion/RemoteToolsSettings.vue'),
    searchEntries: [
      { id: 'enable', title: 'settings.remoteToolsConnector.allowRemoteToolsConnection', description: 'settings.remoteToolsConnector.description' },
      { id: 'token', title: 'settings.remoteToolsConnector.connectionToken.title', description: 'settings.remoteToolsConnector.connectionToken.description' },
      { id: 'web-page', title: 'settings.remoteToolsConnector.webPage.title', description: 'settings.remoteToolsConnector.webPage.description' },
      { id: 'tunnel', title: 'settings.remoteToolsConnector.enableTunneling' },
      {
        id: 'paths',
        title: 'remoteToolsConnector.connect.toolCommandPaths.title',
        description: 'remoteToolsConnector.connect.toolCommandPaths.settingsDescription',
      },
    ],
  }],
  startUp: {
    'tools': () => import('./startTools.ts').then(m => m.startTools()),
    'data of deleted replies': () => import('./liveContexts/forgottenResults.ts').then(m => m.deleteForgottenResults()),
  },
  restsOnArrival: [db => import('./servers/ownRuntimes.ts').then(m => m.takeOwnRuntimes(db))],
  requestSteps: [
    { id: 'live-contexts', order: 30, collect: context => import('./liveContexts/collectLiveContexts.ts').then(m => m.collectLiveContexts(context)) },
    { id: 'toolsets', order: 50, collect: context => import('./request/collectToolsets.ts').then(m => m.collectToolsets(context)) },
  ],
  userMessageTexts: [(...args) => import('./liveContexts/resultTexts.ts').then(m => m.liveContextTexts(...args))],
  composer: [{
    id: 'toolsets',
    order: 70,
    group: 'tools',
    defaultVisible: true,
    button: () => import('./composer/ActionBarAddOnToolsets.vue'),
    menuEntry: { label: 'toolbox.picker.title', icon: 'tabler:tools' },
    // The picker has an import of its own, apart from the button's, so asking for one does not ask
    // for the other here.
    picker: () => import('./composer/ToolboxToolsetsSelector.vue'),
  }],
  composerStrips: [{ place: 'above', order: 30, component: () => import('./composer/ActiveTools.vue') }],
  messageContexts: [
    {
      id: 'sources',
      order: 40,
      title: 'message.context.sources',
      icon: 'tabler:link',
      // The reference is the same word for one source or ten; `undefined` stands for a message
      // that has none.
      referenceOf: node => namedSources(node).length > 0 ? 'sources' : undefined,
      // Works from the message alone and needs no loading, unlike the count of the live contexts
      // below.
      count: node => namedSources(node).length,
      list: () => import('./message/MessageSources.vue'),
    },
    {
      id: 'liveContextResults',
      order: 50,
      title: 'message.context.liveContexts',
      icon: 'tabler:broadcast',
      // The reference is built from the ids, so it changes with them: `a` and `b` give `a,b`. A
      // message without the field gives `undefined`.
      referenceOf: ({ liveContextResultsIds }) => liveContextResultsIds?.join(),
      // The `!` checks nothing at run time, so this must be called only for a message that has
      // ids, which is what a defined reference shows.
      load: ({ liveContextResultsIds }) => import('./message/messageResults.ts').then(m => m.findMessageResults(liveContextResultsIds!)),
      // Counts the results that were loaded, not the ids on the message, so the two can differ.
      // Before loading, or when the results are null, it is `undefined` and not 0.
      count: (_, results?: unknown[] | null) => results?.length,
      list: () => import('./message/LiveContextResults.vue'),
    },
  ],
  projectFields: [{
    id: 'tools',
    order: 30,
    component: () => import('./composer/ProjectToolsField.vue'),
    // The form id is what ties this call to `valuesOf`, so both must be given the same one.
    load: async (formId, project) => (await ofProject()).loadProjectTools(formId, project),
    // Asynchronous even when the values are already there, since the module behind it may still
    // have to load; whoever saves the project has to await it.
    valuesOf: async formId => (await ofProject()).projectToolValues(formId),
  }],
  workspaceRemains: isRunningAsApp ? [workspace => import('./servers/toolLogins.ts').then(m => m.noteLogins(workspace))] : [],
  // The web build borrows the tools of another machine.
  dialogs: [() => import('./toolbox/GlobalEditDrawers.vue'), ...isRunningAsApp ? [] : [() => import('./companion/PelloreConnectForm.vue')]],
  webReaders: isRunningAsApp
    ? []
    : [{ id: 'companion', order: 30, kinds: ['webpage', 'youTubeLink'], isReady: () => false, notice: () => import('./companion/PelloreConnectInfo.vue') }],
  sidebarControls: isRunningAsApp ? [] : [() => import('./companion/SidebarRemoteToolsConnector.vue')],
}
