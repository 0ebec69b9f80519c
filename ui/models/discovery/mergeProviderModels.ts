/*
 * Joins a vendor's current list with the models chosen in the record, and returns both lists
 * updated. Chosen entries take fresh efforts and frame images from the vendor, then replace their
 * listed twins by id.
 */
import type { ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'

interface ProviderModelLists {
  /** What the vendor lists now. */
  availableModels: ProviderModelEntry[]
  /** What the record holds. */
  selectedModels: ProviderModelEntry[]
}

interface MergeOptions extends ProviderModelLists {
  /** Keeps chosen models that the vendor no longer lists. */
  preserveMissingSelectedModels?: boolean
  /** The vendor knows better which models make pictures, videos and embeddings. */
  preferAvailableMediaPurpose?: boolean
}

export function mergeProviderModels(
  { availableModels, selectedModels, preserveMissingSelectedModels = true, preferAvailableMediaPurpose = false }: MergeOptions,
): ProviderModelLists {
  // If an id occurs twice, the last entry wins.
  const available = new Map(availableModels.map(model => [model.id, model]))
  const updated = selectedModels.map((model) => {
    const { supportedReasoningEfforts, frameImages } = available.get(model.id) ?? {}
    return { ...model, ...supportedReasoningEfforts && { supportedReasoningEfforts }, ...frameImages && { frameImages } }
  })
  const selected = new Map(updated.map(model => [model.id, model]))
  // Keeps the vendor's order; with `b`, `c` listed and `a`, `b` chosen, the default result is `b`,
  // `c`, `a`.
  const merged = availableModels.map((model) => {
    const chosen = selected.get(model.id)
    const isMedia = model.purpose?.image || model.purpose?.video || model.purpose?.embedding
    return chosen && preferAvailableMediaPurpose && isMedia ? { ...chosen, purpose: model.purpose } : chosen ?? model
  })
  // Entries without an id cannot be matched, so they count as missing.
  const missing = updated.filter(({ id }) => !id || !available.has(id))
  if (preserveMissingSelectedModels)
    return { availableModels: [...merged, ...missing], selectedModels: updated }
  // Custom models stay, since no vendor list is expected to name them.
  return {
    availableModels: [...merged, ...missing.filter(({ isCustom }) => isCustom)],
    selectedModels: updated.filter(({ id, isCustom }) => isCustom || !id || available.has(id)),
  }
}
