import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { GGUFModelMetadata } from '#shared/engines/llamaCpp.ts'
import type { GGUFHeader } from './ggufHeader.ts'
import { stat } from 'node:fs/promises'
import { readGGUFHeader } from './ggufHeader.ts'

const DEFAULT_CONTEXT_LENGTH = 8192
const POOLING_TYPES = ['none', 'mean', 'cls', 'last', 'rank'] as const
const EMBEDDING_ARCHITECTURES = new Set([
  'bert',
  'modern-bert',
  'nomic-bert',
  'nomic-bert-moe',
  'neo-bert',
  'jina-bert-v2',
  'jina-bert-v3',
  'eurobert',
  'gemma-embedding',
  'llama-embed',
  'pangu-embedded',
  't5encoder',
])
const OTHER_CONTEXT_KEYS = ['llama.context_length', 'context_length', 'max_position_embeddings', 'n_ctx']

export const isEmbeddingArchitecture = (architecture = ''): boolean => EMBEDDING_ARCHITECTURES.has(architecture)
const isPositive = (value: unknown): value is number => typeof value === 'number' && value > 0

/** What a model keeps in memory of each token that it has read: two lists of numbers for every head of every layer, each number in two bytes. */
function bytesPerToken(header: GGUFHeader, architecture?: string): number | undefined {
  const read = (key: string) => Number(header[`${architecture}.${key}`])
  const heads = read('attention.head_count')
  const headLength = read('embedding_length') / heads
  const bytes = 2 * read('block_count') * (read('attention.head_count_kv') || heads)
    * ((read('attention.key_length') || headLength) + (read('attention.value_length') || headLength))
  return bytes > 0 ? bytes : undefined
}

function describeGGUFModel(header: GGUFHeader): GGUFModelMetadata {
  const named = header['general.architecture']
  const architecture = typeof named === 'string' ? named : undefined
  const pooling = header[`${architecture}.pooling_type`]
  const poolingType = typeof pooling === 'number' ? POOLING_TYPES[pooling] : undefined
  return {
    maxContextSize: [`${architecture}.context_length`, ...OTHER_CONTEXT_KEYS].map(key => header[key]).find(isPositive) ?? DEFAULT_CONTEXT_LENGTH,
    architecture,
    // Newer ones have the architecture of a chat model, and only say how they sum up a text.
    isEmbedding: isEmbeddingArchitecture(architecture) || ['mean', 'cls', 'last'].includes(poolingType ?? ''),
    poolingType,
    bytesPerToken: bytesPerToken(header, architecture),
  }
}

/** The tokenizer's words make up most of the header, and come after all that is needed here. */
const hasEnough = (header: GGUFHeader, key: string) => key.startsWith('tokenizer.') && `${header['general.architecture']}.context_length` in header

/** Reads each file once, as long as it stays the same. Never fails: what cannot be read is a model like any other. */
export function createGGUFMetadataReader({ log }: { log: Pick<DesktopLogger, 'warn'> }) {
  const known = new Map<string, { version: string, metadata: GGUFModelMetadata }>()

  async function read(path: string): Promise<GGUFModelMetadata> {
    try {
      return describeGGUFModel(await readGGUFHeader(path, hasEnough))
    }
    catch (error) {
      log.warn(`Failed to read GGUF metadata from ${path}: ${(error as Error).message}`)
      return { maxContextSize: DEFAULT_CONTEXT_LENGTH, isEmbedding: false }
    }
  }

  return async (path: string): Promise<GGUFModelMetadata> => {
    const file = await stat(path).catch(() => undefined)
    const version = `${file?.size} ${file?.mtimeMs}`
    const earlier = known.get(path)
    if (earlier?.version === version)
      return earlier.metadata
    const metadata = await read(path)
    known.set(path, { version, metadata })
    return metadata
  }
}
