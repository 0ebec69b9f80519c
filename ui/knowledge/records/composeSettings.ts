/*
 * Holds the values a stack is composed with when nothing else is chosen, and brings the advanced
 * numbers within bounds. The keys of `ADVANCED_DEFAULTS` drive the rest: they make up the type and
 * the loop of the clamp, and with `Max` appended they name the upper limits, so a new default
 * needs a limit of that name.
 */
import type { KnowledgeStackComposeSettings } from '#ui/data/schema/knowledgeRecords.ts'

/** The provider whose models run on this device. */
export const DEFAULT_EMBEDDING_MODEL_PROVIDER_ID = 'transformers'
export const DEFAULT_EMBEDDING_MODEL_ID = 'Xenova/all-MiniLM-L6-v2'

const ADVANCED_DEFAULTS = {
  /** From this size on a text is read in pieces. */
  sentenceStreamingThresholdBytes: 1024 * 1024,
  persistEveryItems: 1,
  persistEveryMs: 2000,
  chunkInsertBatchSize: 64,
} as const

export const advancedComposeLimits = {
  sentenceStreamingThresholdBytesMax: 256 * 1024 * 1024,
  persistEveryItemsMax: 1000,
  persistEveryMsMax: 60_000,
  chunkInsertBatchSizeMax: 512,
} as const

export const defaultComposeSettings = {
  embeddingModel: { id: DEFAULT_EMBEDDING_MODEL_ID, providerId: DEFAULT_EMBEDDING_MODEL_PROVIDER_ID },
  chunkingMethod: 'recursive-character',
  chunkSize: 1000,
  chunkOverlapping: 150,
  chunkSizesToIgnore: 20,
  advanced: { ...ADVANCED_DEFAULTS, watchComposeSchedule: 'immediate' },
} satisfies KnowledgeStackComposeSettings

export type AdvancedComposeSettings = Record<keyof typeof ADVANCED_DEFAULTS, number>

const LOWER_BOUNDS: Partial<AdvancedComposeSettings> = { persistEveryItems: 1, chunkInsertBatchSize: 1 }

export function clampAdvancedComposeSettings(advanced: KnowledgeStackComposeSettings['advanced'] | null = {}): AdvancedComposeSettings {
  // A missing or null value takes the default before the bounds apply: `persistEveryItems` 0
  // becomes 1, `persistEveryMs` 90000 becomes 60000, and -5 becomes 0.
  const clamp = (key: keyof AdvancedComposeSettings) =>
    Math.min(Math.max(Number(advanced?.[key] ?? ADVANCED_DEFAULTS[key]), LOWER_BOUNDS[key] ?? 0), advancedComposeLimits[`${key}Max`])
  return Object.fromEntries(Object.keys(ADVANCED_DEFAULTS).map(key => [key, clamp(key as keyof AdvancedComposeSettings)])) as AdvancedComposeSettings
}
