/*
 * Registers web search and page reading with the app as a single `Room` object. Panels, dialogs
 * and the heavier steps sit behind dynamic imports, so their code loads when first asked for,
 * while checks that must answer at once use static imports. The Jina key store is shared: start-up
 * loads it, the `jina` reader's readiness depends on it, and `findSearchApiKey` hands out a key
 * from it.
 */
import type { Room } from '#ui/core/room.ts'
import type { ConversationTextMessageRTDRow } from '#ui/data/schema/schema.ts'
import { storedSearches } from '#ui/chat/split/storedSearches.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { companion } from '#ui/data/tools/companion.ts'
import { useJinaApiKeysStore } from './keys/jinaApiKeysStore.ts'
import { isSearchingAmidReply } from './run/searchingReplies.ts'

async function findSearchApiKey(): Promise<string | undefined> {
  // Waits for the keys itself, since it may be asked before the start-up step has finished loading
  // them.
  const keys = useJinaApiKeysStore()
  await keys.ensureLoaded()
  return keys.getValidKey()
}

/**
 * Choices are held by form id, so `load` and `valuesOf` must get the same id to see the same
 * choices.
 */
const choicesOf = async (formId: string) => (await import('#ui/chat/split/splitChoices.ts')).useSplitChoices(formId)

/** What models learn from the web. */
export const webdata: Room = {
  name: 'webdata',
  squadTasks: ['realTimeDataPromptSynthesis'],
  startUp: {
    'search keys': () => useJinaApiKeysStore().ensureLoaded(),
    'searches of deleted replies': () => import('./run/forgottenSearches.ts').then(m => m.deleteForgottenSearches()),
  },
  settings: [{
    key: 'rtd-providers',
    order: 20,
    label: 'studio3.settings.navigation.rtdProviders',
    subtitle: 'rtd.providers.subtitle',
    icon: 'tabler:world-search',
    group: 'providersAndEngines',
    body: () => import('./settings/RTDProvidersSettings.vue'),
    searchEntries: ['rtdProviders'],
  }],
  requestSteps: [{ id: 'web-search', order: 10, collect: context => import('./run/collectWebSearch.ts').then(m => m.collectWebSearch(context)) }],
  composer: [{
    id: 'rtd',
    order: 40,
    group: 'data',
    defaultVisible: false,
    title: 'rtd.title',
    button: () => import('./composer/WebSearchButton.vue'),
    picker: () => import('./composer/RTDSelector.vue'),
    status: () => import('./composer/WebSearchStatus.vue'),
  }],
  messageAddOns: [{
    id: 'web-search',
    place: 'above',
    component: () => import('./message/SearchingNotice.vue'),
    // Called with the message at hand and answered without waiting, so the notice's component is
    // loaded separately from this check.
    isShown: ({ node }) => isSearchingAmidReply(node),
  }],
  messageContexts: [{
    id: 'rtd',
    order: 20,
    title: 'message.context.webResults',
    icon: 'tabler:world-search',
    // Prompt and reply name the same search. It shows once: two lists would soon contradict each other.
    referenceOf: ({ rtdId, children }) => children.some(reply => reply.rtdId === rtdId) ? undefined : rtdId,
    load: ({ rtdId }) => storedSearches.getRTDById(rtdId!),
    list: () => import('./message/RTDResultsPanel.vue'),
    // True when no usable source is left: there are none, the list is empty, or each one is
    // removed. `[{ isRemoved: true }]` gives true; one more source without the mark gives false.
    needsAttention: (run: ConversationTextMessageRTDRow) => !run.sources?.some(({ isRemoved }) => !isRemoved),
  }],
  projectFields: [{
    id: 'rtd',
    order: 20,
    component: () => import('./composer/ProjectWebSearchField.vue'),
    load: async (formId, project) => (await choicesOf(formId)).load('rtdInfo', project?.rtdInfo),
    async valuesOf(formId) {
      const { rtdInfo } = (await choicesOf(formId)).chosen
      // A search that is switched off is given back as null, so its other options are not kept
      // with the project.
      return { rtdInfo: rtdInfo?.isEnabled ? rtdInfo : null }
    },
  }],
  dialogs: [() => import('./keys/JinaKeyManager.vue')],
  webReaders: [
    {
      id: 'desktop',
      order: 10,
      kinds: ['webpage', 'youTubeLink'],
      isReady: () => isRunningAsApp || companion.isConnected,
      // Follows the user's provider setting, so this reader may itself go through Jina. `isKept`
      // asks for a preview picture and, when the desktop process reads the page, lets it take
      // files too.
      readPage: (address, signal) => import('./reading/readWebpage.ts').then(m => m.readWebpage(address, signal, { isKept: true })),
      readVideo: (videoId, signal) => import('./reading/desktopReader.ts').then(m => m.readVideo(videoId, signal)),
    },
    {
      id: 'jina',
      order: 20,
      kinds: ['webpage'],
      isReady: () => useJinaApiKeysStore().hasValidJinaApiKeys,
      // Goes to Jina whatever provider is set, without a token budget and without looking for a
      // preview picture.
      readPage: (address, signal) => import('./reading/readWithJina.ts').then(m => m.readWithJina(address, signal)),
      notice: () => import('./keys/JinaApiKeyInfo.vue'),
    },
  ],
  answers: { findSearchApiKey },
}
