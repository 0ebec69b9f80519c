/*
 * Completes the persona tables of an older file and gives personas and user personas without a
 * version their first one. Tables and columns come first, because the backfill reads and writes
 * them. The three backfill statements depend on their order: active versions are set while the
 * personas without a version can still be told apart. A failure among them is logged and not
 * passed on.
 */
import type { StatementRunner } from '../database/workspaceDatabase.ts'
import { sql } from 'drizzle-orm'
import { logError } from '#ui/core/log/log.ts'
import { completeTable, readLiveSchema } from './liveSchema.ts'
import { statementsOfTable } from './schemaStatements.ts'

/**
 * A fixed id, so that the insert below can recognise a folder that is already there.
 */
const ORPHANAGE_FOLDER = '__VORN__PERSONA__ORPHANAGE__FOLDER__'

export const personasWithoutVersion = 'personas WHERE id NOT IN (SELECT personaId FROM personaVersions)'
export const usersWithoutVersion = 'userPersonas WHERE id NOT IN (SELECT userPersonaId FROM userPersonaVersions)'

/** For personas that get their first version below, under the persona's own id. For all others, no active version means the newest. */
const FIRST_ACTIVE_VERSIONS = 'UPDATE personas SET activeVersionId = id WHERE activeVersionId IS NULL AND id NOT IN (SELECT personaId FROM personaVersions)'

/**
 * The version takes the persona's id: persona 'p' gets version 'p' with number 1. A null prompt
 * becomes an empty text object. Afterwards no row matches the condition, so another run adds
 * nothing.
 */
const FIRST_VERSIONS = `
  INSERT INTO personaVersions (id, personaId, versionNumber, name, colorIcon, description, systemPrompt, partialRTDInfo,
    partialSelectableAttachments, partialToolsetsInfo, partialKnowledgeStacksInfo, partialLiveContextsInfo, contextShieldInfo,
    partialModelInfo, fewShotPrompts, extras)
  SELECT id, id, 1, name, colorIcon, description, coalesce(systemPrompt, '{"text":""}'), partialRTDInfo,
    partialSelectableAttachments, partialToolsetsInfo, partialKnowledgeStacksInfo, partialLiveContextsInfo, contextShieldInfo,
    partialModelInfo, fewShotPrompts, extras
  FROM ${personasWithoutVersion}`

const FIRST_USER_VERSIONS = `
  INSERT INTO userPersonaVersions (id, userPersonaId, versionNumber, name, description, avatarImageDataUrl, avatarIconName, memories)
  SELECT id, id, 1, name, description, avatarImageDataUrl, avatarIconName, memories
  FROM ${usersWithoutVersion}`

/** Gives the personas of any build their folders, tags and versions. */
export async function patchPersonaSchema(database: StatementRunner): Promise<void> {
  const live = await readLiveSchema(database)
  if (!live.has('personas'))
    return
  const run = (statement: string) => database.run(sql.raw(statement))

  for (const table of ['personas', 'personaFolders', 'tags', 'personasToTags', 'personaVersions', 'userPersonas', 'userPersonaVersions'])
    await completeTable(database, live, statementsOfTable(table), 'Failed to add persona schema column')
  // `live` still shows the tables as they were before the loop, so the folder is added just when
  // its table was absent, not each time a user has deleted it.
  if (!live.has('personaFolders'))
    await run(`INSERT INTO personaFolders (id, name, isExpanded, sortOrder) VALUES ('${ORPHANAGE_FOLDER}', 'Misc', 1, -1) ON CONFLICT (id) DO NOTHING`)

  // One block for the three: when one fails, those after it are skipped, and the next run can try
  // again because its conditions still match.
  try {
    await run(FIRST_ACTIVE_VERSIONS)
    await run(FIRST_VERSIONS)
    await run(FIRST_USER_VERSIONS)
  }
  catch (error) {
    logError('[db] Failed to backfill persona versions during schema self-heal', error)
  }
}
