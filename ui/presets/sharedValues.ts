import type { SplitPresetTemplate } from '#ui/data/schema/splitPresets.ts'
import { SYNC_ENTITIES } from '#ui/chat/split/splitOptions.ts'
import { copyRecord } from '#ui/core/json.ts'

export type SyncEntity = typeof SYNC_ENTITIES[keyof typeof SYNC_ENTITIES]['value']

const ENTITIES = Object.values(SYNC_ENTITIES).map(({ value }) => value)

function sharesValue({ syncState, syncEntities }: SplitPresetTemplate, entity: string): boolean {
  return syncState !== false && syncEntities?.includes(entity) === true
}

function hasValue(value: SplitPresetTemplate[SyncEntity]): boolean {
  return typeof value === 'object' && value !== null && 'text' in value ? value.text !== '' : Boolean(value)
}

/**
 * Gives the templates that share something the same value: that of the first that has one. A template that
 * has just joined brings its own value only where the others have none.
 */
export function alignSharedValues<T extends SplitPresetTemplate>(templates: readonly T[], joiningId?: string): T[] {
  return ENTITIES.reduce<T[]>((aligned, entity) => {
    const members = aligned.filter(template => sharesValue(template, entity))
    const source = [...members.filter(({ id }) => id !== joiningId), ...members].find(template => hasValue(template[entity]))
    return source ? aligned.map(template => members.includes(template) ? { ...template, [entity]: copyRecord(source[entity]) } : template) : aligned
  }, [...templates])
}

/** Changes one template, and with it those that share what has changed. */
export function changeTemplate<T extends SplitPresetTemplate>(templates: readonly T[], id: string, changes: Partial<SplitPresetTemplate>): T[] {
  const changed = templates.find(template => template.id === id)
  const sharedBy = (template: T) => Object.entries(changes).filter(([field]) => changed && sharesValue(changed, field) && sharesValue(template, field))
  return templates.map(template => ({ ...template, ...template.id === id ? changes : copyRecord(Object.fromEntries(sharedBy(template))) }))
}
