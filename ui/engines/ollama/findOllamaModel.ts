import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import { ollamaNameOf, withTag } from '#shared/engines/ollamaName.ts'
import { isHubFile } from './isHubFile.ts'
import { pulledNameOf } from './pulledNameOf.ts'

/** The id that a model has on a provider's Ollama server, by what it was fetched with; nothing while it is not there. */
export function findOllamaModel(provider: Pick<LanguageModelProvider, 'models'> | undefined, reference: string): string | undefined {
  const names = [isHubFile(reference) ? ollamaNameOf(reference) : reference, pulledNameOf(reference)].map(withTag)
  return provider?.models.find(({ id }) => names.includes(withTag(id)))?.id
}
