/*
 * Creates, edits, copies and deletes personas, keeping each row in step with its versions. Every
 * new persona passes through one check, which settles the folder and validates the values, and is
 * then written together with version 1 as its active version. Later edits touch just the row, so
 * they do not change how the persona answers until a version with them is activated. Installing
 * from the registry goes through the upsert by name, and cloning through the normal way of adding.
 */
import type { RegistryPersona } from '#registries/personas.ts'
import type { PersonaRow } from '../schema/schema.ts'
import { asc, eq, inArray } from 'drizzle-orm'
import { createInsertSchema, createUpdateSchema } from 'drizzle-zod'
import { generateId } from '#ui/core/generateId.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { compareNames } from '#ui/core/texts/compareNames.ts'
import { adoptWithoutFolder } from '../adoptWithoutFolder.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { schemaPersonaFolders as folders, schemaPersonas as personas, schemaPersonaVersions as versions } from '../schema/schema.ts'
import { fetchPersonaTagNames, setPersonaTags } from '../tags/tags.ts'
import { ensurePersonaOrphanageFolder, fetchPersonaFolder } from './personaFolders.ts'
import { buildPersonaVersionRow, createPersonaVersion } from './personaVersions.ts'

export type NewPersona = typeof personas.$inferInsert

/**
 * Names are trimmed before they are measured, so one made of blanks is refused. Updates follow the
 * same rule, which keeps stored names comparable in the lookup by name.
 */
const personaInsert = createInsertSchema(personas, { name: name => name.trim().min(1) })
const personaUpdate = createUpdateSchema(personas, { name: name => name.trim().min(1) })

/** By name, as they are edited and not as their versions in force have them. */
export function listPersonas(): Promise<Result<PersonaRow[]>> {
  return Result.from(async () => {
    // Has to run before the query, so that personas without a folder already come back with one.
    await adoptWithoutFolder({ items: personas, folders, ensureMisc: async () => (await ensurePersonaOrphanageFolder()).unwrap().id })
    // Sorting is stable, so personas that `compareNames` ranks equal stay in the order of their
    // ids.
    return (await getWorkspaceDb().select().from(personas).orderBy(asc(personas.id))).sort(compareNames)
  })
}

async function findPersonaIdByName(name: string): Promise<string | undefined> {
  return (await getWorkspaceDb().select({ id: personas.id }).from(personas).where(eq(personas.name, name)).limit(1))[0]?.id
}

/** "Misc" takes the place of a folder that is missing. */
async function checkNewPersona(persona: NewPersona): Promise<NewPersona> {
  // An id that no folder has is treated like no id at all. "Misc" is ensured only when this yields
  // nothing.
  const known = persona.folderId ? (await fetchPersonaFolder(persona.folderId)).unwrap()?.id : undefined
  const folderId = known ?? (await ensurePersonaOrphanageFolder()).unwrap().id
  const checked = personaInsert.safeParse({ ...persona, folderId })
  if (!checked.success) {
    // Logged here because the throw only reaches the caller as a failed `Result`.
    logError('Failed to validate persona', checked.error)
    throw checked.error
  }
  return checked.data as NewPersona
}

async function insertWithFirstVersion(checked: NewPersona): Promise<PersonaRow> {
  // Both ids are made up front: the persona names its active version and the version names its
  // persona, so neither insert has to wait for the other's result.
  const id = checked.id ?? generateId()
  const versionId = generateId()
  const db = getWorkspaceDb()
  // In one batch, so that no persona is stored without its first version.
  const [[row]] = await db.batch([
    db.insert(personas).values({ ...checked, id, activeVersionId: versionId }).returning(),
    db.insert(versions).values({ ...buildPersonaVersionRow({ ...checked, id } as PersonaRow, 1), id: versionId }),
  ])
  if (!row)
    throw new Error('Failed to add persona')
  return row
}

/** Also stores its first version, which is the active one. */
export const addPersona = (persona: NewPersona): Promise<Result<PersonaRow>> => Result.from(async () => insertWithFirstVersion(await checkNewPersona(persona)))

/** Gives a known persona a new version, which is not used until the user activates it. */
export function upsertPersonaRecordByName(persona: NewPersona): Promise<Result<PersonaRow>> {
  return Result.from(async () => {
    const checked = await checkNewPersona(persona)
    // Searches with the trimmed name, so ' Clerk ' finds 'Clerk'.
    const known = await findPersonaIdByName(checked.name)
    if (!known)
      return insertWithFirstVersion(checked)
    // The known persona keeps its own id and its active version, so the given ones are left out of
    // the changes.
    const { id, activeVersionId, ...changes } = checked
    const updated = (await updatePersonaRecord(known, changes)).unwrap()
    // Comes after the update and takes the returned row, so the version also contains fields that
    // the caller did not give.
    await Result.orThrow(createPersonaVersion(updated))
    return updated
  })
}

/** Versions stay as they are. */
export function updatePersonaRecord(id: string, changes: Partial<NewPersona>): Promise<Result<PersonaRow>> {
  return Result.from(async () => {
    const checked = personaUpdate.safeParse(changes)
    if (!checked.success) {
      logError('Failed to validate persona', checked.error)
      throw checked.error
    }
    // An id that matches no row gives an empty list, which is reported as a failure below.
    const [row] = await getWorkspaceDb().update(personas).set(checked.data as Partial<NewPersona>).where(eq(personas.id, id)).returning()
    if (!row)
      throw new Error('Failed to update persona')
    return row
  })
}

/** With the tags, and one version of what is shown now. */
export function clonePersonaRecord({ id, name, createdAt, activeVersionId, ...content }: PersonaRow): Promise<Result<PersonaRow>> {
  return Result.from(async () => {
    const clone = (await addPersona({ ...content, name: `${name} ${Date.now()}` })).unwrap()
    const tags = await fetchPersonaTagNames()
    // If the tags cannot be read, that error takes the place of the result of setting them. Either
    // failure is only logged, and the clone stays.
    const tagged = tags.isOk ? await setPersonaTags(clone.id, tags.value.get(id) ?? []) : tags
    if (tagged.isErr)
      logError('Failed to clone persona tags', tagged.error)
    return clone
  })
}

/** Without a folder they go to "Misc". When one fails, those before it stay. */
export function installRegistryPersonas(entries: readonly RegistryPersona[], folderId: string | null = null): Promise<Result<PersonaRow[]>> {
  return Result.from(async () => {
    const installed: PersonaRow[] = []
    // One after the other, because each entry looks for its name among the stored personas: a
    // second entry of the same name becomes a version of the first.
    for (const { icon = 'tabler:user-scan', color, systemPrompt, systemPromptMode = 'append', ...entry } of entries) {
      // Missing optional fields are passed as null and not as undefined. An update skips
      // undefined, so the old value of a known persona would otherwise remain.
      installed.push((await upsertPersonaRecordByName({
        name: entry.name,
        colorIcon: { name: icon, ...color && { color } },
        description: entry.description,
        systemPrompt: { text: systemPrompt, mode: systemPromptMode },
        contextShieldInfo: entry.contextShieldInfo ?? null,
        fewShotPrompts: entry.fewShotPrompts ?? null,
        extras: entry.extras ?? null,
        partialRTDInfo: entry.partialRTDInfo ?? null,
        partialKnowledgeStacksInfo: entry.partialKnowledgeStacksInfo ?? null,
        folderId,
      })).unwrap())
    }
    return installed
  })
}

/** Also deletes their versions, tags and places in crews. */
export function deletePersonaRecords(ids: string[]): Promise<Result<PersonaRow[]>> {
  return Result.from(() => deleting('persona', getWorkspaceDb().delete(personas).where(inArray(personas.id, ids)).returning()))
}

/**
 * Returns the rows that were moved; ids without a persona are passed over.
 */
export function movePersonaRecords(ids: string[], folderId: string): Promise<Result<PersonaRow[]>> {
  return Result.from(() => getWorkspaceDb().update(personas).set({ folderId }).where(inArray(personas.id, ids)).returning())
}
