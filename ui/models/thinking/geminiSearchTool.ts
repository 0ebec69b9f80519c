/*
 * Adds Google's search tool to the tool set of a Gemini call, and returns the given set itself
 * when there is nothing to add.
 */
import type { Tool } from 'ai'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'

type Tools = Record<string, Tool>
interface SearchToolFactory { googleSearch?: (options: object) => Tool }

/** Adds the vendor's own web search to a Gemini call that asks for it. */
export function addGeminiSearchTool({ tools, provider, isWanted }: { tools: Tools, provider: LanguageModelProvider, isWanted: boolean }): Tools {
  if (!isWanted || provider.metadata.providerId !== 'googleGenerative' || 'google_search' in tools)
    return tools
  const factories = () => [provider.metadata.extras?.providerTools, provider.metadata.coreInferenceProvider()] as (SearchToolFactory | undefined)[]
  // The provider's extra tools are asked before its core provider, and the first that offers the
  // search is used.
  const search = factories().find(factory => factory?.googleSearch)?.googleSearch?.({})
  return search ? { ...tools, google_search: search } : tools
}
