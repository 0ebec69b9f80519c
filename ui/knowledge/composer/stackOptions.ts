import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { PickerItem } from '#ui/kit/studio/PickerList.vue'
import { inArray } from 'drizzle-orm'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { compareTexts } from '#ui/core/texts/compareNames.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaKnowledgeStacks } from '#ui/data/schema/schema.ts'
import { isBehind, isLeftHalfway } from '../composing/queuedItems.ts'
import { getKnowledgeStackIndexState, isSearchable } from '../records/indexState.ts'

const RECENT = 3

const OBSTACLES: Partial<Record<ReturnType<typeof getKnowledgeStackIndexState>, string>> = {
  needsIndex: 'knowledgeStack.addon.needsIndex',
  noSearchableContent: 'knowledgeStack.addon.noSearchableContent',
  empty: 'knowledgeStack.addon.noSearchableContent',
  sourceUnavailable: 'knowledgeStack.addon.sourceUnavailable',
}

/** Why a chat cannot search a stack now. */
function obstacleOf(stack: KnowledgeStackRow): string | undefined {
  return isSearchable(stack) ? undefined : t(OBSTACLES[getKnowledgeStackIndexState(stack)] ?? 'knowledgeStack.addon.needsIndex')
}

/** What one should know of a stack before one relies on it. */
export function remarkOn(stack: KnowledgeStackRow): string | undefined {
  const obstacle = obstacleOf(stack)
  if (obstacle)
    return obstacle
  if (isLeftHalfway(stack))
    return t('knowledgeStack.addon.onlyHalf')
  return isBehind(stack) ? t('knowledgeStack.addon.changed') : undefined
}

/** The stacks to pick from: first those that were changed last, then all others by title. Chosen stacks can always be removed again. */
export function toPickerItems(stacks: readonly KnowledgeStackRow[], chosenIds: readonly string[]): PickerItem[] {
  const recent = new Set(stacks.toSorted((a, b) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? '')).slice(0, RECENT))
  const others = stacks.filter(stack => !recent.has(stack)).toSorted((a, b) => compareTexts(a.title, b.title))
  const toItem = (stack: KnowledgeStackRow, group: string): PickerItem => ({
    id: stack.id,
    name: stack.title,
    group,
    obstacle: chosenIds.includes(stack.id) ? undefined : obstacleOf(stack),
  })
  return [
    ...[...recent].map(stack => toItem(stack, t('knowledgeStack.addon.recent'))),
    ...others.map(stack => toItem(stack, t('knowledgeStack.addon.others'))),
  ]
}

/** Titles of those that exist, in the order of the ids. Other workspaces' ids name nothing. */
export async function fetchStackTitles(ids: readonly string[]): Promise<string[]> {
  if (ids.length === 0)
    return []
  const { id, title } = schemaKnowledgeStacks
  const found = await Result.from(() => getWorkspaceDb().select({ id, title }).from(schemaKnowledgeStacks).where(inArray(id, [...ids])))
  const titles = new Map(found.unwrap(rows => rows, () => []).map(row => [row.id, row.title]))
  return ids.flatMap(id => titles.get(id) ?? [])
}
