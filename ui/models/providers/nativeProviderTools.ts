import type { Tool } from 'ai'
import type { LanguageModelProvider } from './languageModelProvider.ts'

interface NativeTool {
  /** The key of the tool in the user's configuration. */
  setting: string
  toolName: string
  /** Factories of the vendor's adapter, the best first. */
  factoryNames: string[]
}

const webSearch: NativeTool = { setting: 'webSearch', toolName: 'web_search', factoryNames: ['webSearch', 'webSearch_20250305', 'webSearchPreview'] }
const codeInterpreter: NativeTool = { setting: 'codeInterpreter', toolName: 'code_interpreter', factoryNames: ['codeInterpreter'] }
const codeExecution: NativeTool = { setting: 'codeExecution', toolName: 'code_execution', factoryNames: ['codeExecution', 'codeExecution_20250825'] }

/** Tools that vendors run themselves for their models. */
const NATIVE_TOOLS: Record<string, NativeTool[]> = {
  openai: [webSearch, codeInterpreter],
  azure: [webSearch, codeInterpreter],
  anthropic: [webSearch, { setting: 'webFetch', toolName: 'web_fetch', factoryNames: ['webFetch_20250910'] }, codeExecution],
  googleGenerative: [
    { setting: 'googleSearch', toolName: 'google_search', factoryNames: ['googleSearch'] },
    { setting: 'urlContext', toolName: 'url_context', factoryNames: ['urlContext'] },
    codeExecution,
  ],
  xai: [webSearch, { setting: 'xSearch', toolName: 'x_search', factoryNames: ['xSearch'] }, codeExecution],
  groq: [{ setting: 'browserSearch', toolName: 'browser_search', factoryNames: ['browserSearch'] }],
}

/** `true` switches a tool on as it is, a record configures it, anything else leaves it off. */
function argumentsOf(setting: unknown): object | undefined {
  if (setting === true)
    return {}
  return typeof setting === 'object' && setting !== null && !Array.isArray(setting) ? setting : undefined
}

interface NativeToolsRequest {
  languageModelProvider: LanguageModelProvider
  nativeToolsConfig: unknown
  tools?: Record<string, Tool>
}

/** Adds the vendor's own tools that the user has switched on. A tool of the caller with the same name stays. */
export function applyNativeProviderTools({ languageModelProvider, nativeToolsConfig, tools = {} }: NativeToolsRequest): Record<string, Tool> {
  const { providerId, extras, coreInferenceProvider } = languageModelProvider.metadata
  const config = (argumentsOf(nativeToolsConfig) ?? {}) as Record<string, unknown>
  const wanted = (NATIVE_TOOLS[providerId] ?? []).filter(({ setting }) => argumentsOf(config[setting]))
  if (wanted.length === 0)
    return tools
  const factories = (extras.providerTools ?? coreInferenceProvider().tools ?? {}) as Record<string, (options: object) => Tool>
  const added = wanted.flatMap(({ setting, toolName, factoryNames }) => {
    const factory = factoryNames.map(name => factories[name]).find(Boolean)
    return factory ? [[toolName, factory(argumentsOf(config[setting])!)] as const] : []
  })
  return { ...Object.fromEntries(added), ...tools }
}
