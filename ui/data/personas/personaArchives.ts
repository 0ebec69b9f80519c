/*
 * Writes personas into a zip archive and makes new personas from one. The export gathers their
 * versions, tags and the number of the active version, and hands them over with the ids of the
 * attached files. The import strips foreign places and models from the payload, checks its shape
 * and asks about variables; only then does it restore files and add personas one by one. Restored
 * files can get new ids, so references are translated through the map `ids` before they are
 * stored.
 */
import type { ItemsArchive } from '../attachments/itemArchives.ts'
import type { AskAboutVariables } from '../environments/foreignVariables.ts'
import type { KnownProviders } from '../exchange/withoutForeignModels.ts'
import type { AttachmentRow, PersonaRow, WorkspaceRow } from '../schema/schema.ts'
import type { PersonaContent } from './personaVersions.ts'
import { asc, inArray } from 'drizzle-orm'
import { z } from 'zod'
import { tryParseJson } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { exportZippedItemsFile, importZippedItemsFile } from '../attachments/itemArchives.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { admitItems, describeUseByModel } from '../environments/foreignVariables.ts'
import { databaseTime } from '../exchange/databaseTime.ts'
import { withoutForeignModels } from '../exchange/withoutForeignModels.ts'
import { withoutForeignPlaces } from '../exchange/withoutForeignPlaces.ts'
import { schemaPersonaVersions as versions } from '../schema/schema.ts'
import { fetchPersonaTagNames, setPersonaTags } from '../tags/tags.ts'
import { makeUniqueName } from '../tools/uniqueName.ts'
import { addPersona, deletePersonaRecords, listPersonas } from './personas.ts'
import { contentOf, importPersonaVersions, personaVersions, setActivePersonaVersion } from './personaVersions.ts'

/** Personas travel with all their versions, tags and attached files. */
export const PERSONAS_ARCHIVE = 'vorn.personas.zip'
const FOLDER = 'vorn.personas'
const PAYLOAD = 'personas.json'

/**
 * May be absent or null, but a value of another kind fails the whole archive, unlike in a
 * `choice`.
 */
const record = z.record(z.string(), z.unknown()).nullish()
/** A choice that cannot be read is left out: it only names things of another workspace. */
const choice = (field: string) => z.looseObject({ [field]: z.string().array() }).nullish().catch(null)
/**
 * Loose objects keep fields that are not named here. The name is trimmed before its length is
 * checked, so one of blanks alone is refused. A missing prompt becomes one with an empty text, so
 * later code can rely on `systemPrompt.text`.
 */
const content = z.looseObject({
  name: z.string().trim().min(1),
  description: z.string().nullish(),
  systemPrompt: z.looseObject({ text: z.string().nullish() }).nullish().transform(prompt => ({ ...prompt, text: prompt?.text ?? '' })),
  colorIcon: z.looseObject({ name: z.string().optional(), color: z.string().nullish() }).nullish().catch(null),
  extras: record,
  contextShieldInfo: record,
  partialModelInfo: record,
  partialRTDInfo: record,
  partialToolsetsInfo: choice('toolsetIds'),
  partialKnowledgeStacksInfo: choice('knowledgeStackIds'),
  partialLiveContextsInfo: choice('liveContextIds'),
  partialSelectableAttachments: z.looseObject({ id: z.string() }).array().nullish(),
  fewShotPrompts: z.looseObject({ type: z.string(), text: z.string() }).array().nullish(),
  folderId: z.string().nullish().catch(null),
})
/**
 * The active version is named by its number, because the ids of versions do not carry over to the
 * new persona.
 */
const bundle = z.object({
  persona: content,
  versions: content
    .extend({ versionNumber: z.int().positive(), changelog: z.string().nullish(), tags: z.string().array().nullish(), createdAt: databaseTime })
    .array(),
  tags: z.string().array().default([]),
  activeVersionNumber: z.number().nullish(),
})
const attachments = z.looseObject({ id: z.string(), fileId: z.string() }).array().optional()
/**
 * The forms are tried in order. A bare persona has no `persona` field, fails the first and is
 * wrapped by the second into a bundle without versions, so the import handles a single shape.
 */
const payload = z.union([
  z.object({ personas: bundle.array(), attachments }),
  // Older archives hold the personas alone.
  z.object({ personas: content.transform(persona => ({ persona, versions: [], tags: [], activeVersionNumber: undefined })).array(), attachments }),
])

/**
 * A file that a persona and its versions share appears several times in the result.
 */
function referencesOf<T>(items: readonly { partialSelectableAttachments?: readonly T[] | null }[]): T[] {
  return items.flatMap(item => item.partialSelectableAttachments ?? [])
}

export async function exportPersonas(personas: readonly PersonaRow[], { slug }: Pick<WorkspaceRow, 'slug'>): Promise<Result<ItemsArchive>> {
  return Result.from(async () => {
    const ids = personas.map(({ id }) => id)
    // One query fetches the versions of all the personas; they are sorted out to each below.
    const rows = await getWorkspaceDb().select().from(versions).where(inArray(versions.personaId, ids)).orderBy(asc(versions.versionNumber))
    const tags = (await fetchPersonaTagNames()).unwrap()
    const bundles = personas.map(persona => ({
      persona,
      versions: rows.filter(({ personaId }) => personaId === persona.id),
      tags: tags.get(persona.id) ?? [],
      activeVersionNumber: rows.find(({ id }) => id === persona.activeVersionId)?.versionNumber,
    }))
    return exportZippedItemsFile({
      folder: FOLDER,
      payloadFileName: PAYLOAD,
      // Files that the user has taken out of a persona stay here.
      attachmentIds: referencesOf([...personas, ...rows]).flatMap(({ id, isSelected }) => isSelected === false ? [] : [id]),
      workspaceSlug: slug,
      // JSON leaves out undefined, so without files the field is absent, which `payload` allows.
      buildPayload: attachments => ({ version: 2, personas: bundles, attachments: attachments.length > 0 ? attachments : undefined }),
    })
  })
}

/** Makes a new persona of each, with a name of its own, in the given folder, or else in its own folder if that is here. When one fails, those before it stay. */
export function importPersonas(
  archive: Blob,
  workspace: Pick<WorkspaceRow, 'slug'>,
  ask: AskAboutVariables,
  providers: KnownProviders,
  folderId?: string,
): Promise<Result<PersonaRow[]>> {
  return importZippedItemsFile(archive, workspace, PAYLOAD, (text, restoreAttachments) => Result.from(async () => {
    const read = payload.safeParse(withoutForeignModels(withoutForeignPlaces(tryParseJson(text)), providers))
    if (!read.success) {
      // The details go to the log, and the caller gets a plain message.
      logError('Failed to validate imported personas', read.error)
      throw new Error('Failed to validate imported personas')
    }
    const { attachments } = read.data
    // Comes before files are restored and personas added, so the user is asked while both are
    // still untouched.
    const bundles = await admitItems<z.infer<typeof bundle>>(read.data.personas, ({ persona }, variables) => describeUseByModel(persona, variables), ask)
    // Some archives hold no files at all.
    const ids = attachments?.length
      ? await restoreAttachments({
          attachments: attachments as AttachmentRow[],
          attachmentIds: referencesOf(bundles.flatMap(({ persona, versions }) => [persona, ...versions])).map(({ id }) => id),
        })
      : new Map<string, string>()
    // Used for the persona and its versions alike. With only guide in `ids`, references to guide
    // and salary become one reference with guide's new id. A missing list becomes null, while an
    // empty one stays empty.
    const here = (source: z.infer<typeof content>): PersonaContent => {
      const own = contentOf(source as unknown as PersonaContent)
      // Leaves out files that are not in the archive: with them, the persona could never be exported again.
      return {
        ...own,
        partialSelectableAttachments:
          own.partialSelectableAttachments?.flatMap(reference => ids.has(reference.id) ? [{ ...reference, id: ids.get(reference.id)! }] : []) ?? null,
      }
    }

    const names = new Set((await listPersonas()).unwrap().map(({ name }) => name))
    const added: PersonaRow[] = []
    for (const { persona, versions, tags, activeVersionNumber } of bundles) {
      const name = makeUniqueName(persona.name, names)
      // Without this, two personas of the same name in one archive could end up with the same
      // name.
      names.add(name)
      const row = (await addPersona({ ...here(persona), name, folderId: folderId ?? persona.folderId })).unwrap()
      // From here on the persona exists, so a failure in any later step has to remove it again.
      try {
        await Result.orThrow(setPersonaTags(row.id, tags))
        // Without versions in the archive, the persona keeps the first one that `addPersona` made.
        if (versions.length > 0) {
          // The imported versions replace the first one, which every new persona has.
          await Result.orThrow(setActivePersonaVersion(row.id, null))
          // The first version must no longer be active when it is deleted. `row` was read before
          // that change, so it still holds the id.
          await personaVersions.deleteById(row.activeVersionId!)
          // Versions named like the persona take its new name; one with a name of its own keeps
          // it.
          const ownVersions = versions.map(version => ({
            ...here(version),
            name: version.name === persona.name ? name : version.name,
            versionNumber: version.versionNumber,
            changelog: version.changelog,
            tags: version.tags,
            createdAt: version.createdAt ?? undefined,
          }))
          await Result.orThrow(importPersonaVersions(row.id, ownVersions, activeVersionNumber ?? undefined))
        }
      }
      catch (error) {
        // Removes the half-finished persona. Throwing again ends the loop, so the personas after
        // it are not added.
        await deletePersonaRecords([row.id])
        throw error
      }
      added.push(row)
    }
    return added
  }))
}
