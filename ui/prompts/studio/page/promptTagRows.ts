/*
 * Reads the tag names of a prompt with one join from the link table to the tags, in ascending
 * order, and returns them as a Result. A prompt without tags gives an empty array.
 */
import { asc, eq } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaPromptsToTags as promptsToTags, schemaTags as tags } from '#ui/data/schema/schema.ts'

/** The tags of one prompt, by name. */
export function fetchTagNamesOfPrompt(promptId: string): Promise<Result<string[]>> {
  return Result.from(async () => {
    const rows = await getWorkspaceDb()
      .select({ name: tags.name })
      .from(promptsToTags)
      .innerJoin(tags, eq(tags.id, promptsToTags.tagId))
      .where(eq(promptsToTags.promptId, promptId))
      .orderBy(asc(tags.name))
    return rows.map(({ name }) => name)
  })
}
