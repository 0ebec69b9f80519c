/*
 * Keeps numbered snapshots of a persona's content and decides with which of them it answers. The
 * persona row is the copy being edited; its `activeVersionId` points to a version, and null means
 * the newest. One list of keys rules both directions: what is copied from a persona into a
 * version, and what a version lays over the persona when it is resolved. Rows are read and written
 * through a shared repository, while the pointer is set on the persona itself.
 */
import type { PersonaRow, PersonaVersionRow } from '../schema/schema.ts'
import { eq } from 'drizzle-orm'
import { createInsertSchema } from 'drizzle-zod'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaPersonas as personas, schemaPersonaVersions as versions } from '../schema/schema.ts'
import { createVersionRepository, setActiveVersionForOwner } from '../versions/versionRepository.ts'

export const personaVersions = createVersionRepository({
  table: versions,
  idColumn: versions.id,
  ownerIdColumn: versions.personaId,
  versionNumberColumn: versions.versionNumber,
})

type NewVersion = typeof versions.$inferInsert

/** What a version keeps of a persona. */
const CONTENT = [
  'name',
  'colorIcon',
  'description',
  'systemPrompt',
  'partialRTDInfo',
  'partialSelectableAttachments',
  'partialToolsetsInfo',
  'partialKnowledgeStacksInfo',
  'partialLiveContextsInfo',
  'contextShieldInfo',
  'partialModelInfo',
  'fewShotPrompts',
  'extras',
] as const
/**
 * Follows the list above, so a key added there is at once required here and copied by `contentOf`.
 * It has to exist on persona rows and version rows alike, because both are passed to that
 * function.
 */
export type PersonaContent = Pick<PersonaRow, typeof CONTENT[number]>

/**
 * Copies by key, so ids, folder and active version of the source stay out of the result.
 */
export const contentOf = (source: PersonaContent) => Object.fromEntries(CONTENT.map(key => [key, source[key]])) as PersonaContent

const versionInsert = createInsertSchema(versions)

/**
 * Sets no id of its own. A caller that must know the id beforehand adds it to the result, as is
 * done for the first version of a new persona.
 */
export function buildPersonaVersionRow(
  persona: PersonaContent & { id: string },
  versionNumber: number,
  changelog?: string | null,
  tags?: string[],
): NewVersion {
  return versionInsert.parse({ ...contentOf(persona), personaId: persona.id, versionNumber, tags, changelog }) as NewVersion
}

/** Gives the version the persona's next number. The active version stays as it is. */
export function createPersonaVersion(persona: PersonaRow, changelog?: string | null, tags?: string[]): Promise<Result<PersonaVersionRow>> {
  return Result.from(async () => {
    // The 1 only completes the row and is not the number that gets stored; `insertNext` assigns
    // that.
    const row = await personaVersions.insertNext(persona.id, buildPersonaVersionRow(persona, 1, changelog, tags))
    if (!row)
      throw new Error('Failed to create persona version')
    return row
  })
}

/** The version in which a persona answers: the active one, else the newest. */
async function findVersionInForce({ id, activeVersionId }: Pick<PersonaRow, 'id' | 'activeVersionId'>): Promise<PersonaVersionRow | undefined> {
  // An `activeVersionId` whose version cannot be found leads to the newest one as well, not to an
  // error.
  const active = activeVersionId ? await personaVersions.fetchById(activeVersionId) : undefined
  return active ?? personaVersions.fetchLatestByOwnerId(id)
}

/** The persona with the content of its version in force. It has one name, whatever it was called when the version was saved. */
export function resolvePersonaVersion<T extends PersonaRow>(persona: T): Promise<Result<T>> {
  return Result.from(async () => {
    const version = await findVersionInForce(persona)
    // Later spreads win: the version replaces the content, while id, folder and `activeVersionId`
    // stay those of the persona. If the row was edited to 'TWO' and the active version holds
    // 'ONE', the result says 'ONE'. Without any version the edited row itself is used.
    return version ? { ...persona, ...contentOf(version), name: persona.name } : persona
  })
}

/** Versions from elsewhere keep their numbers. */
export function importPersonaVersions(
  personaId: string,
  rows: Omit<NewVersion, 'personaId'>[],
  activeVersionNumber?: number,
): Promise<Result<PersonaVersionRow[]>> {
  return Result.from(async () => {
    if (!rows.length)
      return []
    // Rows go in by ascending number, so 5, 2, 9 come back as 2, 5, 9. `toSorted` leaves the
    // caller's array as it was.
    const sorted = rows.toSorted((a, b) => a.versionNumber - b.versionNumber)
    const inserted = await personaVersions.insertRows(sorted.map(row => versionInsert.parse({ ...row, personaId }) as NewVersion))
    // Without an `activeVersionNumber`, or with one that is not among the rows, nothing is found
    // and the persona keeps its current pointer.
    const active = inserted.find(({ versionNumber }) => versionNumber === activeVersionNumber)
    if (active)
      await getWorkspaceDb().update(personas).set({ activeVersionId: active.id }).where(eq(personas.id, personaId))
    return inserted
  })
}

/** Without a version, the newest one is used again. */
export function setActivePersonaVersion(personaId: string, versionId: string | null): Promise<Result<true>> {
  return setActiveVersionForOwner({
    ownerId: personaId,
    versionId,
    fetchVersionById: personaVersions.fetchById,
    getVersionOwnerId: version => version.personaId,
    // The returned ids tell whether a persona was updated: an unknown id gives an empty list.
    updateOwnerActiveVersion: (id, activeVersionId) =>
      getWorkspaceDb().update(personas).set({ activeVersionId }).where(eq(personas.id, id)).returning({ id: personas.id }).execute(),
    ownerMismatchMessage: 'Version does not belong to this persona',
    updateFailedMessage: 'Failed to set active persona version',
  })
}

/**
 * Overwrites a stored version in place. Number, owner and changelog are not among the values
 * passed on.
 */
export function updatePersonaVersionContent(id: string, persona: PersonaContent, tags?: string[]): Promise<Result<PersonaVersionRow>> {
  return Result.from(async () => {
    const [row] = await personaVersions.updateById(id, { ...contentOf(persona), tags })
    if (!row)
      throw new Error('Failed to update persona version')
    return row
  })
}

/** When the active version is deleted, the newest of the others is used. */
export function deletePersonaVersion(id: string): Promise<Result<PersonaVersionRow>> {
  return Result.from(async () => {
    const version = await personaVersions.fetchById(id)
    if (!version)
      throw new Error('Version not found')
    const [persona] = await getWorkspaceDb().select().from(personas).where(eq(personas.id, version.personaId))
    if (!persona)
      throw new Error('Persona not found')
    // The pointer moves before the row is deleted, so the persona does not refer to a version that
    // is already gone. Deleting a version that is not active leaves the pointer alone.
    if (persona.activeVersionId === id) {
      // The list has the newest first, so the first other id is the newest remaining one. For the
      // last version there is none; the pointer becomes null and the persona answers from its own
      // row.
      const next = (await personaVersions.fetchByOwnerId(persona.id)).find(other => other.id !== id)
      await Result.orThrow(setActivePersonaVersion(persona.id, next?.id ?? null))
    }
    const [deleted] = await personaVersions.deleteById(id)
    if (!deleted)
      throw new Error('Failed to delete persona version')
    return deleted
  })
}

/** The newest one first. */
export const listPersonaVersions = (personaId: string): Promise<Result<PersonaVersionRow[]>> => Result.from(() => personaVersions.fetchByOwnerId(personaId))
