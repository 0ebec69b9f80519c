/*
 * Describes each search provider's form as data and carries values between that form and a split's
 * record. A provider's list is put together from its own fields, the advanced options it supports
 * and a custom query. The credential mark then parts the list in two: credentials are checked and
 * stored apart, and the other fields belong to the split. Reading and writing cut dotted keys in
 * the same way, so a change to one needs the same change in the other.
 */
import type { SearchInfo } from '../searchInfo.ts'
import type { Credentials } from '../services/credentials.ts'
import { OLLAMA_RESULTS_MAX, TAVILY_RESULTS_MAX } from '../searchInfo.ts'
import { RTD_RESULTS_MAX, RTD_RESULTS_MIN, RTD_SEARCH_PROVIDERS } from '../searchProviders.ts'

/** One entry of a search service's form. Its texts are message keys. */
export interface SearchField {
  /** The name of a credential, or a member of the split's record; a dot leads into one that is a record itself. */
  key: string
  kind: 'text' | 'secret' | 'number' | 'choice' | 'period'
  label: string
  placeholder?: string
  /** Instead of a message key: an example that needs no translation. */
  example?: string
  description?: string
  /** Where the documentation says more. */
  documentation?: string
  /**
   * Decides where the value lives: marked fields are left out of what toSearchInfo returns.
   */
  isCredential?: boolean
  isRequired?: boolean
  isAdvanced?: boolean
  /** Value to message key. */
  choices?: Record<string, string>
  min?: number
  max?: number
  step?: number
  /**
   * Used by readFields when the record holds null or undefined; 0, false and an empty text are
   * kept.
   */
  byDefault?: unknown
}

const apiKey = (placeholder: string): SearchField => ({ key: 'apiKey', kind: 'secret', label: 'apiKey', placeholder, isCredential: true, isRequired: true })
/**
 * The key says where the number is kept: "tavilyParams.maxResults" puts it into a record of that
 * service, the default beside the split's other members.
 */
function maxResults(key = 'maxResults', max = RTD_RESULTS_MAX): SearchField {
  return {
    key,
    kind: 'number',
    label: 'rtd.settings.maxResult.title',
    isAdvanced: true,
    min: RTD_RESULTS_MIN,
    max,
    byDefault: 10,
  }
}
/**
 * The second argument is the common start of the message keys: "rtd.tavily.searchTopic" with the
 * value "news" gives the label "rtd.tavily.searchTopic.title" and the choice
 * "rtd.tavily.searchTopic.news". What is passed as field comes last and so overrides the rest.
 */
function choice(key: string, texts: string, values: string[], field: Partial<SearchField> = {}): SearchField {
  return {
    key,
    kind: 'choice',
    label: `${texts}.title`,
    placeholder: `${texts}.placeholder`,
    choices: Object.fromEntries(values.map(value => [value, `${texts}.${value}`])),
    ...field,
  }
}

const customSearchQuery: SearchField = {
  key: 'customSearchQuery',
  kind: 'text',
  label: 'rtd.settings.customSearchQuery.title',
  description: 'rtd.settings.customSearchQuery.placeholder',
  isAdvanced: true,
}

/**
 * A provider without an entry here gets only the number of results from searchFields, and
 * therefore has no credential fields.
 */
const fieldsOf: Record<string, SearchField[]> = {
  'tavily': [
    apiKey('rtd.tavily.apiKey.placeholder'),
    choice('tavilyParams.topic', 'rtd.tavily.searchTopic', ['general', 'news', 'finance'], { byDefault: 'general' }),
    choice('tavilyParams.searchDepth', 'rtd.tavily.searchDepth', ['basic', 'advanced'], { byDefault: 'basic' }),
    choice('tavilyParams.timeRange', 'rtd.tavily.timeRange', ['any', 'day', 'week', 'month', 'year'], { isAdvanced: true, byDefault: 'any' }),
    maxResults('tavilyParams.maxResults', TAVILY_RESULTS_MAX),
  ],
  'exa': [apiKey('rtd.exa.apiKey.placeholder'), maxResults('exaParams.maxResults')],
  'ollama': [apiKey('rtd.ollama.apiKey.placeholder'), maxResults('maxResults', OLLAMA_RESULTS_MAX)],
  'google-api': [
    apiKey('rtd.google.apiKey.placeholder'),
    { key: 'cseId', kind: 'text', label: 'rtd.google.cseIdLabel', placeholder: 'rtd.google.cseIdPlaceholder', isCredential: true, isRequired: true },
    maxResults(),
  ],
  'brave-api': [
    apiKey('rtd.brave.apiKey.placeholder'),
    {
      key: 'braveApiParams.resultFilter',
      kind: 'choice',
      label: 'rtd.brave.resultFilter',
      isAdvanced: true,
      byDefault: 'all',
      choices: Object.fromEntries(['all', 'web', 'news', 'discussions', 'videos'].map(kind => [kind, `rtd.brave.resultKinds.${kind}`])),
    },
    maxResults(),
  ],
  'searXng': [
    {
      key: 'endpoint',
      kind: 'text',
      label: 'rtd.searXng.endpoint.title',
      example: 'https://search.example.com',
      description: 'rtd.searXng.notice',
      documentation: 'features/real-time-data#searxng',
      isCredential: true,
      isRequired: true,
    },
    { key: 'engines', kind: 'text', label: 'rtd.searXng.engines.title', placeholder: 'rtd.searXng.engines.placeholder', isCredential: true, isAdvanced: true },
    {
      key: 'extraParams',
      kind: 'text',
      label: 'rtd.searXng.extraParams.title',
      placeholder: 'rtd.searXng.extraParams.placeholder',
      isCredential: true,
      isAdvanced: true,
    },
    maxResults(),
  ],
  'jina': [
    maxResults(),
    {
      key: 'tokenBudget',
      kind: 'number',
      label: 'jinaAPI.tokenBudget.title',
      placeholder: 'jinaAPI.tokenBudget.placeholder',
      description: 'jinaAPI.tokenBudget.description',
      isAdvanced: true,
      min: 1000,
      max: 10_000_000,
      step: 10_000,
    },
  ],
}

/** All that can be said about a search with one provider. */
export function searchFields(providerId: string): SearchField[] {
  // May be undefined for an unknown id. The form then has no advanced options from the provider,
  // but still the number of results and the custom query.
  const provider = RTD_SEARCH_PROVIDERS.find(({ id }) => id === providerId)
  const isPage = provider?.type === 'pellore'
  // The keys must match the names in supportedAdvancedOptions. The exclamation mark in the return
  // below only quiets the type check, so a name without an entry would put undefined into the
  // list.
  const options: Record<string, SearchField> = {
    limitByDomain: {
      key: 'limitByDomain',
      kind: 'text',
      label: 'rtd.settings.limitByDomain.title',
      placeholder: `rtd.settings.limitByDomain.${isPage ? 'placeholder' : 'commaDelimitedPlaceholder'}`,
      isAdvanced: true,
    },
    extraOperators: {
      key: 'extraOperators',
      kind: 'text',
      label: 'rtd.settings.extraOperators.title',
      example: provider?.extraOperatorsPlaceholder,
      isAdvanced: true,
    },
    dateRange: { key: 'dateRange', kind: 'period', label: 'rtd.settings.dateRange.title', isAdvanced: true },
  }
  // For "exa" this gives the API key, exaParams.maxResults, the supported options and last the
  // custom query.
  return [...fieldsOf[providerId] ?? [maxResults()], ...(provider?.supportedAdvancedOptions ?? []).map(option => options[option]!), customSearchQuery]
}

export const credentialFields = (providerId: string): SearchField[] => searchFields(providerId).filter(({ isCredential }) => isCredential)

export type FieldValues = Record<string, unknown>

const optionFields = (providerId: string) => searchFields(providerId).filter(({ isCredential }) => !isCredential)

/** What a form begins with. */
export function readFields(providerId: string, info: SearchInfo, credentials: Credentials): FieldValues {
  // Form values lie flat under their full key, dot included, so "tavilyParams.topic" is one entry
  // of the form.
  const options = optionFields(providerId).map(({ key, byDefault }) => {
    // "tavilyParams.topic" gives the member "tavilyParams" and the part "topic"; a key without a
    // dot leaves the part undefined. Only one dot is provided for, as further parts would be
    // dropped.
    const [member, part] = key.split('.') as [string, string?]
    const value = part ? (info[member] as FieldValues | undefined)?.[part] : info[member]
    return [key, value ?? byDefault]
  })
  // Options come last, so an option would win over a credential of the same name.
  return { ...credentials, ...Object.fromEntries(options) }
}

/** The members of the split's record that a form sets. Credentials are none of them: they stay in the settings. */
export function toSearchInfo(providerId: string, values: FieldValues): Partial<SearchInfo> {
  // Older splits keep a server of their own, which would be searched instead of the one in the form.
  const info: Record<string, unknown> = providerId === 'searXng' ? { searXngParams: undefined } : {}
  for (const { key } of optionFields(providerId)) {
    const [member, part] = key.split('.') as [string, string?]
    // Spreading the member gathered so far keeps its earlier parts: topic "news" and then
    // searchDepth "basic" end up together in one tavilyParams. Spreading undefined is allowed,
    // which covers the first part. A null becomes undefined but its key stays, so spreading the
    // result over an older record clears the old value.
    info[member] = part ? { ...info[member] as object, [part]: values[key] ?? undefined } : values[key] ?? undefined
  }
  return info
}
