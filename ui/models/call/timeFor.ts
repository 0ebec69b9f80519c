import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import { runsCloseBy } from '../providers/isCloseBy.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'

/** The connection ends after the same time without a word (`SILENCE_LIMIT_MINUTES`). */
const LONGEST_MS = 20 * 60_000

/**
 * How long a model may take for something for which a provider's needs no more than `ms`. A server of the user's own reads for minutes before
 * its first word, and answers the program's other requests before. If it has ended, that is noticed at once.
 */
export function timeFor(model: Pick<ModelInfo, 'providerId'> | null | undefined, ms: number): number {
  const provider = model && useLanguageModelsRegistryStore().findLanguageModelProvider(model)
  return provider && runsCloseBy(provider.metadata) ? LONGEST_MS : ms
}
