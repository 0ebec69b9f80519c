/*
 * Compares the things that split preset templates name by id with what the open workspace's
 * database holds. One table, `PARTS`, says for each kind where its rows are and how a template
 * names them, and the functions here walk it, so a further kind needs an entry there.
 * `findMissingParts` gives a `NamedParts` record, which `withoutParts` takes to cut those ids out
 * of a template.
 */
import type { SplitPresetTemplate } from '../schema/splitPresets.ts'
import { inArray } from 'drizzle-orm'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaAttachments, schemaCrews, schemaKnowledgeStacks, schemaLiveContexts, schemaPersonas, schemaShadowPersonas, schemaToolsets, schemaUserPersonas } from '../schema/schema.ts'

/** What a template only names: where the things are, the field that names them, and the key of their ids in it. */
const PARTS = {
  attachment: { table: schemaAttachments, field: 'selectableAttachments' },
  toolset: { table: schemaToolsets, field: 'toolsetsInfo', key: 'toolsetIds' },
  liveContext: { table: schemaLiveContexts, field: 'liveContextsInfo', key: 'liveContextIds' },
  knowledgeStack: { table: schemaKnowledgeStacks, field: 'knowledgeStacksInfo', key: 'knowledgeStackIds' },
  persona: { table: schemaPersonas, field: 'personaInfo' },
  userPersona: { table: schemaUserPersonas, field: 'userPersonaInfo' },
  crew: { table: schemaCrews, field: 'crewInfo' },
  shadowPersona: { table: schemaShadowPersonas, field: 'conversationShadowPersonaSettings', key: 'shadowPersonaId' },
} satisfies Record<string, { table: unknown, field: keyof SplitPresetTemplate, key?: string }>

export type PresetPart = keyof typeof PARTS
/** Ids by what they name. Kinds of which there is nothing are left out. */
export type NamedParts = Partial<Record<PresetPart, string[]>>

type Named = Record<string, string | string[]>
type Field = Named[] | Named | null | undefined

/**
 * Brings the shapes to one list: null gives nothing, a single object counts as a list of one, and
 * an id field may hold one id or many. `{ toolsetIds: ['t', 'u'] }` with the key `toolsetIds`
 * gives `['t', 'u']`.
 */
const idsIn = (value: Field, key = 'id'): string[] => [value ?? []].flat().flatMap(named => named[key] ?? [])

/**
 * The cast treats each table as the crews table, so use no column here beyond the `id` that they
 * share.
 */
const parts = Object.entries(PARTS) as [PresetPart, { table: typeof schemaCrews, field: keyof SplitPresetTemplate, key?: string }][]

function collect(namesOf: (part: PresetPart, ids: string[]) => string[], template: SplitPresetTemplate): NamedParts {
  return Object.fromEntries(
    parts.map(([part, { field, key }]) => [part, namesOf(part, idsIn(template[field] as Field, key))]).filter(([, ids]) => ids!.length > 0),
  )
}

/** The parts that a template names: first those that are in `named`, then those that are not. */
export function partsAmong(template: SplitPresetTemplate, named: NamedParts): NamedParts {
  return collect((part, ids) => ids.filter(id => named[part]?.includes(id)), template)
}
export function partsBeside(template: SplitPresetTemplate, named: NamedParts): NamedParts {
  return collect((part, ids) => ids.filter(id => !named[part]?.includes(id)), template)
}

/**
 * Works on copies and leaves the given template as it was. A list loses the named ids and may end
 * up empty; a field that names a single thing becomes null.
 */
export function withoutParts<T extends SplitPresetTemplate>(template: T, named: NamedParts): T {
  return parts.reduce((rest, [part, { field, key = 'id' }]) => {
    const value = rest[field] as Field
    const isKept = (id: string) => !named[part]?.includes(id)
    // Untouched fields keep their value, and a field that the template lacks is not added.
    if (!value || idsIn(value, key).every(isKept))
      return rest
    const list = Array.isArray(value) ? undefined : value[key]
    const remaining = Array.isArray(value)
      ? value.filter(reference => idsIn(reference).every(isKept))
      : Array.isArray(list)
        ? { ...value, [key]: list.filter(isKept) }
        : null
    return { ...rest, [field]: remaining }
  }, template)
}

/** What was deleted since, or has stayed behind in another workspace. */
export async function findMissingParts(templates: readonly SplitPresetTemplate[]): Promise<NamedParts> {
  const found = await Promise.all(parts.map(async ([part, { table, field, key }]) => {
    // A thing that several templates name is looked up and reported once.
    const ids = [...new Set(templates.flatMap(template => idsIn(template[field] as Field, key)))]
    // Kinds that no template names cost no query.
    const known = ids.length > 0 ? await getWorkspaceDb().select({ id: table.id }).from(table).where(inArray(table.id, ids)) : []
    return [part, ids.filter(id => !known.some(row => row.id === id))] as const
  }))
  return Object.fromEntries(found.filter(([, ids]) => ids.length > 0))
}
