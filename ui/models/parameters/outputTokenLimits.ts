import { findCatalogueModel } from '../discovery/modelCatalogue.ts'

/** The first group with a part of the model's id decides; the order matters. */
const CLAUDE_LIMITS: [parts: string[], limit: number][] = [
  [['claude-opus-4-8', 'claude-opus-4-7', 'claude-fable-5', 'claude-sonnet-4-6', 'claude-opus-4-6'], 128_000],
  [['claude-sonnet-4-5', 'claude-opus-4-5', 'claude-haiku-4-5', 'claude-sonnet-4-', 'claude-3-7-sonnet'], 64_000],
  [['claude-opus-4-'], 32_000],
  [['claude-3-5-haiku'], 8192],
  [['claude-3-haiku'], 4096],
]

export function maxOutputTokensForClaudeModel(modelId: string): number | undefined {
  const id = modelId.toLowerCase()
  return CLAUDE_LIMITS.find(([parts]) => parts.some(part => id.includes(part)))?.[1] ?? findCatalogueModel('anthropic', id)?.maxOutputTokens
}

/** Without vendor, punctuation and case. */
const normalizeId = (id: string): string => id.toLowerCase().split('/').at(-1)!.replace(/[^a-z0-9]/g, '')

/** What is known of a model, however its provider writes the id. */
export function findModelMetadata<T>(modelId: string, metadata: Record<string, T> | undefined): T | undefined {
  if (!modelId || !metadata)
    return undefined
  const id = modelId.toLowerCase()
  const exact = [modelId, id].find(key => Object.hasOwn(metadata, key))
  if (exact)
    return metadata[exact]
  const keys = Object.keys(metadata)
  const key = keys.find(other => other.toLowerCase() === id || other.toLowerCase().endsWith(`/${id}`))
    ?? keys.find(other => normalizeId(other) === normalizeId(id))
    ?? keys.find(other => other.toLowerCase().includes(id))
  return key === undefined ? undefined : metadata[key]
}
