import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import { ollamaNameOf, withTag } from '#shared/engines/ollamaName.ts'
import { isHubFile } from './isHubFile.ts'

/** The id that a model has on a provider's Ollama server, by what it was fetched with; nothing while it is not there. */
export function findOllamaModel(provider: Pick<LanguageModelProvider, 'models'> | undefined, reference: string): string | undefined {
  const name = withTag(isHubFile(reference) ? ollamaNameOf(reference) : reference)
  return provider?.models.find(({ id }) => withTag(id) === name)?.id
}
