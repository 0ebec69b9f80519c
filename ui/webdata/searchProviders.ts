import { isRunningAsApp } from '#ui/core/desktop.ts'

export type SearchOption = 'limitByDomain' | 'extraOperators' | 'dateRange'

export interface SearchProvider {
  id: string
  provider: string
  /** "pellore": through the companion program or the desktop process; "api": a web service. */
  type: 'pellore' | 'api'
  /** Catalogue key. */
  label: string
  icon: string
  hide?: boolean
  /** Only the options that the provider's requests can carry. */
  supportedAdvancedOptions: SearchOption[]
  extraOperatorsPlaceholder: string
}

const api = { type: 'api', supportedAdvancedOptions: [], extraOperatorsPlaceholder: '' } satisfies Partial<SearchProvider>

/** Where a chat can search the web, in the order offered. */
export const RTD_SEARCH_PROVIDERS: SearchProvider[] = [
  {
    id: 'google',
    provider: 'pellore',
    type: 'pellore',
    label: 'rtd.settings.google',
    icon: 'tabler:brand-google',
    supportedAdvancedOptions: ['limitByDomain', 'extraOperators', 'dateRange'],
    extraOperatorsPlaceholder: '-site:example.com intitle:"vorn ai"',
  },
  {
    id: 'brave',
    provider: 'pellore',
    type: 'pellore',
    label: 'rtd.settings.brave',
    icon: 'IconBrave',
    supportedAdvancedOptions: ['limitByDomain', 'extraOperators'],
    extraOperatorsPlaceholder: 'office -microsoft intitle:"vorn ai"',
  },
  { ...api, id: 'jina', provider: 'jina', label: 'rtd.jina', icon: 'IconJina' },
  { ...api, id: 'searXng', provider: 'searXng', label: 'rtd.searXng.title', icon: 'IconSearXng' },
  { ...api, id: 'tavily', provider: 'tavily', label: 'rtd.tavily.title', icon: 'IconTavily', supportedAdvancedOptions: ['limitByDomain'] },
  { ...api, id: 'exa', provider: 'exa', label: 'rtd.exa.title', icon: 'IconExa' },
  { ...api, id: 'ollama', provider: 'ollama', label: 'rtd.ollama.title', icon: 'IconOllama' },
  // The service takes nobody new, and ends in January 2027.
  { ...api, id: 'google-api', provider: 'google', label: 'rtd.settings.google', icon: 'tabler:brand-google', hide: true },
  { ...api, id: 'brave-api', provider: 'brave', label: 'rtd.settings.brave', icon: 'IconBrave', hide: !isRunningAsApp },
]

/** Members of a team who do not administer it may use these only when their team has assigned them. */
export const TEAM_RTD_PROVIDER_IDS = ['google-api', 'brave-api', 'tavily', 'exa', 'jina', 'searXng', 'ollama']

/** How many results a search may ask for. */
export const RTD_RESULTS_MIN = 1
export const RTD_RESULTS_MAX = 30
