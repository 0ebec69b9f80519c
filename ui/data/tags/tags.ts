/*
 * Stores tags, links them to prompts and personas, and reads them back as names grouped by owner.
 * To set tags, the names are first turned into tag rows, made where missing, and then the owner's
 * links are swapped for links to those rows. To read them, a link table is joined with the tags
 * and the sorted rows are grouped by `collectNames`. What throws on the way reaches the caller as
 * a failed `Result`.
 */
import type { TagRow } from '../schema/schema.ts'
import { asc, eq, inArray } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaPersonasToTags as personasToTags, schemaPromptsToTags as promptsToTags, schemaTags as tags } from '../schema/schema.ts'

/** Personas and prompts share one set of tags; a tag's name is trimmed and in lower case. */
const normalize = (name: string) => name.trim().toLowerCase()

/**
 * Tags without any link are listed too, since replacing links does not delete tags.
 */
export const fetchAllTags = (): Promise<Result<TagRow[]>> => Result.from(() => getWorkspaceDb().select().from(tags).orderBy(asc(tags.name)))

async function findOrCreateTags(names: string[]): Promise<TagRow[]> {
  // Duplicates are dropped after normalizing, and the first place counts: ['new', 'WORK', 'work']
  // gives ['new', 'work'].
  const wanted = [...new Set(names.map(normalize))]
  if (wanted.includes(''))
    throw new Error('Tag name cannot be empty')
  if (wanted.length === 0)
    return []
  const db = getWorkspaceDb()
  // The insert skips names that exist already, so the select has to follow it to find old and new
  // rows alike.
  const [, rows] = await db.batch([
    db.insert(tags).values(wanted.map(name => ({ name }))).onConflictDoNothing(),
    db.select().from(tags).where(inArray(tags.name, wanted)),
  ])
  // The select promises no order, so the rows are put back in the order in which the names were
  // given.
  return wanted.flatMap(name => rows.find(row => row.name === name) ?? [])
}

/** Replaces the prompt's tags. */
export function setPromptTags(promptId: string, names: string[]): Promise<Result<TagRow[]>> {
  return Result.from(async () => {
    const rows = await findOrCreateTags(names)
    const db = getWorkspaceDb()
    // This only builds the query; it runs when it is awaited or batched below.
    const unlink = db.delete(promptsToTags).where(eq(promptsToTags.promptId, promptId))
    // Drizzle refuses an insert without values, so an empty list of tags runs the delete alone.
    await (rows.length > 0 ? db.batch([unlink, db.insert(promptsToTags).values(rows.map(({ id }) => ({ promptId, tagId: id })))]) : unlink)
    return rows
  })
}

/** Replaces the persona's tags. */
export function setPersonaTags(personaId: string, names: string[]): Promise<Result<TagRow[]>> {
  return Result.from(async () => {
    const rows = await findOrCreateTags(names)
    const db = getWorkspaceDb()
    const unlink = db.delete(personasToTags).where(eq(personasToTags.personaId, personaId))
    await (rows.length > 0 ? db.batch([unlink, db.insert(personasToTags).values(rows.map(({ id }) => ({ personaId, tagId: id })))]) : unlink)
    return rows
  })
}

/** The names of each owner's tags by the owner's id. */
async function collectNames(links: Promise<{ ownerId: string, name: string }[]>): Promise<Map<string, string[]>> {
  // Grouping keeps the order of the rows, so each owner's names stay sorted as the query returned
  // them.
  const byOwner = Map.groupBy(await links, ({ ownerId }) => ownerId)
  return new Map([...byOwner].map(([ownerId, owned]) => [ownerId, owned.map(({ name }) => name)]))
}

export function fetchPromptTagsMap(): Promise<Result<Map<string, string[]>>> {
  return Result.from(() =>
    collectNames(
      getWorkspaceDb()
        .select({ ownerId: promptsToTags.promptId, name: tags.name })
        .from(promptsToTags)
        .innerJoin(tags, eq(tags.id, promptsToTags.tagId))
        .orderBy(asc(tags.name))
        .execute(),
    ),
  )
}

/**
 * A persona without tags has no entry, because the inner join yields no row for it.
 */
export function fetchPersonaTagNames(): Promise<Result<Map<string, string[]>>> {
  return Result.from(() =>
    collectNames(
      getWorkspaceDb()
        .select({ ownerId: personasToTags.personaId, name: tags.name })
        .from(personasToTags)
        .innerJoin(tags, eq(tags.id, personasToTags.tagId))
        .orderBy(asc(tags.name))
        .execute(),
    ),
  )
}
