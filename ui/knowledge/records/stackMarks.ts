import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { Result } from '#ui/core/result.ts'
import { changeKnowledgeStack, stillThere } from './knowledgeStacks.ts'
import { readKnowledgeStackV2Marker } from './nextGenMarker.ts'

type Mark = 'pinnedAt' | 'archivedAt'

/** Stacks of older versions keep their marks in `extras` itself: a marker would make them current ones. */
const isMarked = (mark: Mark) => ({ extras }: KnowledgeStackRow): boolean => Boolean((readKnowledgeStackV2Marker(extras) ?? extras)?.[mark])
/** Pinned stacks come first in their folder. */
export const isPinned = isMarked('pinnedAt')
/** Archived stacks lie in a group of their own and are not composed. */
export const isArchived = isMarked('archivedAt')

export function setStackMark(id: string, mark: Mark, isOn: boolean): Promise<Result<KnowledgeStackRow>> {
  const value = { [mark]: isOn ? new Date().toISOString() : null }
  return Result.from(async () => stillThere(await changeKnowledgeStack(id, ({ extras }) => ({
    extras: { ...extras, ...readKnowledgeStackV2Marker(extras) ? { ks2: { ...extras?.ks2 as object, ...value } } : value },
  }))))
}
