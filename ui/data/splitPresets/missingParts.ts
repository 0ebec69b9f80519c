import type { SplitPresetTemplate } from '#ui/data/schema/splitPresets.ts'
import { inArray } from 'drizzle-orm'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaAttachments, schemaCrews, schemaKnowledgeStacks, schemaLiveContexts, schemaPersonas, schemaToolsets, schemaUserPersonas } from '#ui/data/schema/schema.ts'

/** What a template only names: where the things are, the field that names them, and the list of ids in it if it has one. */
const PARTS = {
  attachment: { table: schemaAttachments, field: 'selectableAttachments' },
  toolset: { table: schemaToolsets, field: 'toolsetsInfo', list: 'toolsetIds' },
  liveContext: { table: schemaLiveContexts, field: 'liveContextsInfo', list: 'liveContextIds' },
  knowledgeStack: { table: schemaKnowledgeStacks, field: 'knowledgeStacksInfo', list: 'knowledgeStackIds' },
  persona: { table: schemaPersonas, field: 'personaInfo' },
  userPersona: { table: schemaUserPersonas, field: 'userPersonaInfo' },
  crew: { table: schemaCrews, field: 'crewInfo' },
} satisfies Record<string, { table: unknown, field: keyof SplitPresetTemplate, list?: string }>

export type PresetPart = keyof typeof PARTS
/** Ids by what they name. Kinds of which there is nothing are left out. */
export type NamedParts = Partial<Record<PresetPart, string[]>>

interface Named { id: string }
type Field = Named[] | (Named & Record<string, string[]>) | null | undefined

function idsIn(value: Field, list?: string): string[] {
  if (!value)
    return []
  return Array.isArray(value) ? value.map(({ id }) => id) : list ? value[list] ?? [] : [value.id]
}

const parts = Object.entries(PARTS) as [PresetPart, { table: typeof schemaCrews, field: keyof SplitPresetTemplate, list?: string }][]

function collect(namesOf: (part: PresetPart, ids: string[]) => string[], template: SplitPresetTemplate): NamedParts {
  return Object.fromEntries(parts.map(([part, { field, list }]) => [part, namesOf(part, idsIn(template[field] as Field, list))]).filter(([, ids]) => ids!.length > 0))
}

/** What of these a template names, or what it names besides. */
export const partsAmong = (template: SplitPresetTemplate, named: NamedParts): NamedParts => collect((part, ids) => ids.filter(id => named[part]?.includes(id)), template)
export const partsBeside = (template: SplitPresetTemplate, named: NamedParts): NamedParts => collect((part, ids) => ids.filter(id => !named[part]?.includes(id)), template)

export function withoutParts<T extends SplitPresetTemplate>(template: T, named: NamedParts): T {
  const isNamed = (part: PresetPart, id: string) => named[part]?.includes(id) === true
  return parts.reduce((rest, [part, { field, list }]) => {
    const value = rest[field] as Field
    if (!idsIn(value, list).some(id => isNamed(part, id)))
      return rest
    const remaining = Array.isArray(value) ? value.filter(({ id }) => !isNamed(part, id)) : list ? { ...value, [list]: value![list]!.filter(id => !isNamed(part, id)) } : null
    return { ...rest, [field]: remaining }
  }, template)
}

/** What was deleted since, or has stayed behind in another workspace. */
export async function findMissingParts(templates: readonly SplitPresetTemplate[]): Promise<NamedParts> {
  const found = await Promise.all(parts.map(async ([part, { table, field, list }]) => {
    const ids = [...new Set(templates.flatMap(template => idsIn(template[field] as Field, list)))]
    const known = ids.length > 0 ? await getWorkspaceDb().select({ id: table.id }).from(table).where(inArray(table.id, ids)) : []
    return [part, ids.filter(id => !known.some(row => row.id === id))] as const
  }))
  return Object.fromEntries(found.filter(([, ids]) => ids.length > 0))
}
