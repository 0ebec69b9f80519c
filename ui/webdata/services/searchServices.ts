/*
 * Sends a query to the search service that a split has chosen and returns its sources. Three
 * checks come first, and each throws a message of its own: whether this build can reach the
 * service, whether the table has it, and whether the team allows it. The service's module is
 * imported only after them. Errors from the import or the search are passed on to the caller.
 */
import type { RTDSource } from '#ui/data/schema/selections.ts'
import type { SearchInfo } from '../searchInfo.ts'
import type { SearchService } from './searchService.ts'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logDebug, logWarn } from '#ui/core/log/log.ts'
import { companion } from '#ui/data/tools/companion.ts'
import { RTD_SEARCH_PROVIDERS } from '../searchProviders.ts'
import { useTeamSearchProvidersStore } from './teamSearchProviders.ts'

/** By the `provider` that a split keeps. */
const services: Record<string, () => Promise<SearchService>> = {
  jina: () => import('./jina.ts').then(m => m.searchJina),
  searXng: () => import('./searXng.ts').then(m => m.searchSearXng),
  tavily: () => import('./tavily.ts').then(m => m.searchTavily),
  exa: () => import('./exa.ts').then(m => m.searchExa),
  google: () => import('./google.ts').then(m => m.searchGoogle),
  brave: () => import('./brave.ts').then(m => m.searchBrave),
  ollama: () => import('./ollama.ts').then(m => m.searchOllama),
  pellore: () => import('./resultPages.ts').then(m => m.searchResultPages),
}

/** These services refuse requests from a page. */
const NEED_DESKTOP = ['brave', 'ollama']

/**
 * In the app every name passes, even an unknown one. In a page, null becomes '' and passes too, so
 * it is the table check in `dispatchProvider` that turns it away.
 */
export function isOfThisBuild(provider: string | null | undefined): boolean {
  return isRunningAsApp || (provider === 'pellore' ? companion.isConnected : !NEED_DESKTOP.includes(provider ?? ''))
}

/** Searches where the split wants it; throws what went wrong. */
export async function dispatchProvider(query: string, info: SearchInfo, signal?: AbortSignal): Promise<RTDSource[]> {
  const provider = info.provider ?? ''
  if (!isOfThisBuild(provider)) {
    throw new Error(
      provider === 'pellore'
        ? t('remoteToolsConnector.connectionRequired')
        : t('rtd.errors.desktopOnly', { service: t(RTD_SEARCH_PROVIDERS.find(other => other.provider === provider)!.label) }),
    )
  }
  // An own key is required, because a name such as 'toString' would otherwise find a member that
  // every object inherits.
  if (!Object.hasOwn(services, provider))
    throw new Error('Unsupported RTD provider')
  if (!useTeamSearchProvidersStore().isAllowed(info))
    throw new Error(t('rtd.errors.notAssigned', { service: t(RTD_SEARCH_PROVIDERS.find(({ id }) => id === info.searchProviderId)?.label ?? 'rtd.title') }))
  try {
    const search = await services[provider]!()
    // The import takes no signal, so a search cancelled while the module loads ends here, before
    // the service is asked.
    signal?.throwIfAborted()
    const sources = await search(query, info, signal)
    logDebug(`RTD[${provider}]: success`, sources.length)
    return sources
  }
  catch (error) {
    // Logs only the error's message: its other parts may quote an address with a key.
    if (!signal?.aborted)
      logWarn(`RTD[${provider}]: error`, (error as Error).message)
    throw error
  }
}
