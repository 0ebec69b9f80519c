import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { isRecord } from '#shared/isRecord.ts'

/** Tells the stacks that this program composes from those of older versions. */
export interface KnowledgeStackV2Marker {
  version: number
  upgradedAt: string
  upgradedBy: string
  vectorStore?: 'pglite' | 'sqlite-vec'
  pinnedAt?: string | null
  archivedAt?: string | null
  /** The title of the stack whose copy it is. */
  clonedFrom?: string
}

type Extras = KnowledgeStackRow['extras']

const textOf = (value: unknown) => typeof value === 'string' ? value : ''
const isTextOrNull = (value: unknown): value is string | null => value === null || typeof value === 'string'

export function readKnowledgeStackV2Marker(extras: Extras): KnowledgeStackV2Marker | null {
  const marker = extras?.ks2
  if (!isRecord(marker))
    return null
  const { version, upgradedAt, upgradedBy, vectorStore, pinnedAt, archivedAt, cloneFrom } = marker
  return {
    version: Number(version),
    upgradedAt: textOf(upgradedAt),
    upgradedBy: textOf(upgradedBy),
    ...(vectorStore === 'pglite' || vectorStore === 'sqlite-vec') && { vectorStore },
    ...isTextOrNull(pinnedAt) && { pinnedAt },
    ...isTextOrNull(archivedAt) && { archivedAt },
    ...isRecord(cloneFrom) && { clonedFrom: textOf(cloneFrom.title) },
  }
}

/** Whether what was composed from a stack lies in a store of the older kind. */
export function hasClassicStore({ extras }: Pick<KnowledgeStackRow, 'extras'>): boolean {
  const marker = readKnowledgeStackV2Marker(extras)
  return marker === null || marker.vectorStore === 'pglite'
}

/** A migrated stack keeps its old store until it has been composed. A clone or an archive of it has another id, and no such store. */
export const keepsClassicStore = ({ id, extras }: Pick<KnowledgeStackRow, 'id' | 'extras'>): boolean => extras?.classicStoreId === id

export function withKnowledgeStackV2Marker(extras: Extras): Record<string, unknown> {
  const marker = isRecord(extras?.ks2) ? extras.ks2 : { version: 2, upgradedAt: new Date().toISOString(), upgradedBy: 'create' }
  return { ...extras, ks2: { vectorStore: 'sqlite-vec', ...marker } }
}
