import type { ModelMessage } from 'ai'
import type { LanguageModelProvider } from '../../providers/languageModelProvider.ts'
import { runsOwnModels } from '../../providers/isCloseBy.ts'
import { isOllamaCompatibleProvider } from '../../providers/providerKinds.ts'
import { GO_ON } from './ownPrompts.ts'

const ENGINES = ['llamacpp', 'mlx', 'mlxRemote', 'lmStudio']

/** Engines continue half a reply by themselves. */
function continuesTexts({ metadata }: LanguageModelProvider): boolean {
  return isOllamaCompatibleProvider(metadata.providerId) || ENGINES.includes(metadata.providerId)
    || (metadata.providerId === 'openaiCompatible' && runsOwnModels(metadata))
}

/** Most providers refuse a conversation that ends with half a reply, or answer it like any message: these are asked to go on. */
export function askToGoOn(messages: ModelMessage[], provider: LanguageModelProvider): ModelMessage[] {
  if (messages.findLast(({ role }) => role !== 'system')?.role !== 'assistant' || continuesTexts(provider))
    return messages
  return [...messages, { role: 'user', content: GO_ON }]
}
