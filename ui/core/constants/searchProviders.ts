import { isRunningAsApp } from '../desktop.ts'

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
  supportedAdvancedOptions: SearchOption[]
  extraOperatorsPlaceholder: string
}

const withOperators = {
  hide: false,
  supportedAdvancedOptions: ['limitByDomain', 'extraOperators'],
  extraOperatorsPlaceholder: 'e.g. office -microsoft intitle:"vorn ai"',
} satisfies Partial<SearchProvider>

/** Where a chat can search the web, in the order offered. */
export const RTD_SEARCH_PROVIDERS: SearchProvider[] = [
  {
    id: 'google',
    provider: 'pellore',
    type: 'pellore',
    label: 'rtd.settings.google',
    icon: 'tabler:brand-google',
    hide: false,
    supportedAdvancedOptions: ['limitByDomain', 'extraOperators', 'dateRange'],
    extraOperatorsPlaceholder: 'e.g. -site:example.com intitle:"vorn ai"',
  },
  { ...withOperators, id: 'brave', provider: 'pellore', type: 'pellore', label: 'rtd.settings.brave', icon: 'IconBrave' },
  { ...withOperators, id: 'jina', provider: 'jina', type: 'api', label: 'rtd.jina', icon: 'IconJina' },
  { ...withOperators, id: 'searXng', provider: 'searXng', type: 'api', label: 'rtd.searXng.title', icon: 'IconSearXng' },
  { ...withOperators, id: 'tavily', provider: 'tavily', type: 'api', label: 'rtd.tavily.title', icon: 'IconTavily' },
  { ...withOperators, id: 'exa', provider: 'exa', type: 'api', label: 'rtd.exa.title', icon: 'IconExa' },
  { id: 'ollama', provider: 'ollama', type: 'api', label: 'rtd.ollama.title', icon: 'IconOllama', supportedAdvancedOptions: [], extraOperatorsPlaceholder: '' },
  { ...withOperators, id: 'google-api', provider: 'google', type: 'api', label: 'rtd.settings.google', icon: 'tabler:brand-google' },
  { ...withOperators, id: 'brave-api', provider: 'brave', type: 'api', label: 'rtd.settings.brave', icon: 'IconBrave', hide: !isRunningAsApp },
]

/** Members of a team who do not administer it may use these only when their team has assigned them. */
export const TEAM_RTD_PROVIDER_IDS = ['google-api', 'brave-api', 'tavily', 'exa', 'jina', 'searXng', 'ollama']

/** How many results a search may ask for. */
export const RTD_RESULTS_MIN = 1
export const RTD_RESULTS_MAX = 30
