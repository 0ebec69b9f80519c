import type { ModelMessage } from 'ai'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import { useEnvironmentsStore } from '#ui/core/environments/environmentsStore.ts'
import { isOllamaCompatibleProvider } from '../providers/providerKinds.ts'
import { isLocalHost } from '../registry/isLocalHost.ts'

export const GO_ON = 'Go on exactly where you stopped, without repeating anything.'

const ENGINES = ['llamacpp', 'mlx', 'mlxRemote', 'lmStudio']

/** Engines go on with the text itself. */
function continuesTexts({ metadata: { providerId, extras } }: LanguageModelProvider): boolean {
  if (isOllamaCompatibleProvider(providerId) || ENGINES.includes(providerId))
    return true
  return providerId === 'openaiCompatible' && isLocalHost(useEnvironmentsStore().substituteEnvVars(String(extras.inferenceEndpoint ?? '')))
}

/** Half a reply at the end of a conversation is refused by most providers, or answered like any message. */
export function askToGoOn(messages: ModelMessage[], provider: LanguageModelProvider): ModelMessage[] {
  if (messages.findLast(({ role }) => role !== 'system')?.role !== 'assistant' || continuesTexts(provider))
    return messages
  return [...messages, { role: 'user', content: GO_ON }]
}
