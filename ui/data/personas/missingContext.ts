/*
 * Finds which chosen attachments, toolsets, knowledge stacks and live contexts do not exist in the
 * open workspace. `contextOf` brings a persona row into the shape that `findMissingContext` takes,
 * which then looks up the ids of all four kinds together.
 */
import type { PersonaRow } from '../schema/schema.ts'
import type { AttachmentReference, KnowledgeStacksInfo, LiveContextsInfo, ToolsetsInfo } from '../schema/selections.ts'
import { inArray } from 'drizzle-orm'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaAttachments, schemaKnowledgeStacks, schemaLiveContexts, schemaToolsets } from '../schema/schema.ts'

/** The files, tools and stacks that a persona, a split or a form has chosen. */
interface ChosenContext {
  attachments: AttachmentReference[] | null
  toolsetsInfo: ToolsetsInfo | null
  knowledgeStacksInfo: KnowledgeStacksInfo | null
  liveContextsInfo: LiveContextsInfo | null
}

export function contextOf(persona: PersonaRow): ChosenContext {
  const {
    partialSelectableAttachments: attachments,
    partialToolsetsInfo: toolsetsInfo,
    partialKnowledgeStacksInfo: knowledgeStacksInfo,
    partialLiveContextsInfo: liveContextsInfo,
  } = persona
  return { attachments, toolsetsInfo, knowledgeStacksInfo, liveContextsInfo }
}

/** The ids of what was chosen and is not here: deleted since, or left behind in another workspace. */
export async function findMissingContext({ attachments, toolsetsInfo, knowledgeStacksInfo, liveContextsInfo }: ChosenContext): Promise<string[]> {
  // A kind without a choice is null and adds nothing.
  const ids = [
    ...attachments?.map(({ id }) => id) ?? [],
    ...toolsetsInfo?.toolsetIds ?? [],
    ...knowledgeStacksInfo?.knowledgeStackIds ?? [],
    ...liveContextsInfo?.liveContextIds ?? [],
  ]
  if (!ids.length)
    return []
  // Each table is asked for all the ids, and one found in any of them counts as present. This
  // relies on ids that differ between the kinds.
  const tables = [schemaAttachments, schemaToolsets, schemaKnowledgeStacks, schemaLiveContexts]
  const found = await Result.from(() =>
    Promise.all(tables.map(table => getWorkspaceDb().select({ id: table.id }).from(table as typeof schemaToolsets).where(inArray(table.id, ids)))),
  )
  // With a and b chosen and only b found, the result is [a]. After a failed lookup it is empty,
  // just as if nothing were missing.
  return found.unwrap(rows => ids.filter(id => !rows.flat().some(row => row.id === id)), (error) => {
    logError('Failed to look for what a persona brings along', error)
    return []
  })
}
