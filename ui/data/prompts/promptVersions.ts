/*
 * Keeps numbered versions of a prompt's title and text and records which one is active. The
 * general work is done by a shared repository bound to the version table; the functions around it
 * check input, turn a missing row into an error and answer with a Result. The active version is
 * not marked on the version rows but by activeVersionId on the prompt, so choosing one writes to
 * the prompts table.
 */
import type { PromptVersionRow } from '../schema/schema.ts'
import { eq } from 'drizzle-orm'
import { createInsertSchema } from 'drizzle-zod'
import { logError, logInfo } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaPromptsLibraryPrompts as prompts, schemaPromptsVersions as versions } from '../schema/schema.ts'
import { createVersionRepository, setActiveVersionForOwner } from '../versions/versionRepository.ts'

/**
 * prompts.ts also uses this repository, to find the version a prompt is used with and to rewrite
 * its text.
 */
export const promptVersions = createVersionRepository({
  table: versions,
  idColumn: versions.id,
  ownerIdColumn: versions.promptId,
  versionNumberColumn: versions.versionNumber,
})

export interface NewPromptVersion { promptId: string, title: string, text: string, variables?: unknown, changelog?: string | null }

/**
 * Callers do not give the number, insertNext does, so the check has to pass without it.
 */
const versionInsert = createInsertSchema(versions).omit({ versionNumber: true })

/** Gives the version the prompt's next number. The active version stays as it is. */
export function createPromptVersion({ promptId, title, text, variables, changelog }: NewPromptVersion): Promise<Result<PromptVersionRow>> {
  return Result.from(async () => {
    logInfo('createPromptVersion...')
    const checked = versionInsert.safeParse({ promptId, title, text, variables, changelog })
    if (!checked.success) {
      logError('Failed to validate prompt version', checked.error)
      throw checked.error
    }
    try {
      // Numbers count per prompt, and a gap is not filled: with 1, 2 and 3 saved and 2 deleted,
      // the next is 4.
      const row = await promptVersions.insertNext(promptId, { promptId, title, text, variables, changelog })
      if (!row)
        throw new Error('Failed to create prompt version')
      return row
    }
    catch (error) {
      logError('Error creating prompt version', error)
      throw error
    }
  })
}

/** The newest one first. */
export const fetchPromptVersions = (promptId: string): Promise<Result<PromptVersionRow[]>> => Result.from(() => promptVersions.fetchByOwnerId(promptId))

export function updatePromptVersion(id: string, changes: Partial<Pick<PromptVersionRow, 'title' | 'text' | 'changelog'>>): Promise<Result<PromptVersionRow>> {
  return Result.from(async () => {
    // No row means that no version has this id.
    const [row] = await promptVersions.updateById(id, changes)
    if (!row)
      throw new Error('Failed to update version')
    return row
  })
}

export function deletePromptVersion(id: string): Promise<Result<PromptVersionRow>> {
  return Result.from(async () => {
    // The active version may be deleted too; the prompt is then used with its newest remaining
    // one.
    const [row] = await promptVersions.deleteById(id)
    if (!row)
      throw new Error('Failed to delete version')
    return row
  })
}

/** Without a version, the newest one is used again. */
export function setActiveVersion({ promptId, versionId }: { promptId: string, versionId?: string | null }): Promise<Result<true>> {
  // The shared function gets its lookups and its write as callbacks. An unknown version and one of
  // another prompt end as errors, while null clears the choice.
  return setActiveVersionForOwner({
    ownerId: promptId,
    versionId,
    fetchVersionById: promptVersions.fetchById,
    getVersionOwnerId: version => version.promptId,
    // Returns the ids of the changed prompts, an empty list if there is no prompt with this id.
    updateOwnerActiveVersion: (id, activeVersionId) =>
      getWorkspaceDb().update(prompts).set({ activeVersionId }).where(eq(prompts.id, id)).returning({ id: prompts.id }).execute(),
    ownerMismatchMessage: 'Version does not belong to this prompt',
  })
}
