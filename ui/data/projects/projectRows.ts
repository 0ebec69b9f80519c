import type { ConversationTextProjectRow, ConversationTextRow } from '#ui/data/schema/schema.ts'
import { and, eq, isNull, sql } from 'drizzle-orm'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTexts as conversations, schemaConversationTextProjects as projects } from '#ui/data/schema/schema.ts'

export type NewProject = typeof projects.$inferInsert

export function fetchConversationTextProject(id: string): Promise<Result<ConversationTextProjectRow | undefined>> {
  return Result.from(() => getWorkspaceDb().query.schemaConversationTextProjects.findFirst({ where: eq(projects.id, id) }))
}

export function createConversationTextProject(project: NewProject): Promise<Result<ConversationTextProjectRow>> {
  return Result.from(async () => {
    const [row] = await getWorkspaceDb().insert(projects).values(project).returning()
    if (!row)
      throw new Error('Failed to create project')
    return row
  })
}

export function updateProjectRow(id: string, changes: Partial<NewProject>): Promise<Result<ConversationTextProjectRow>> {
  return Result.from(async () => {
    const [row] = await getWorkspaceDb().update(projects).set(changes).where(eq(projects.id, id)).returning()
    if (!row)
      throw new Error('Failed to update project')
    return row
  })
}

/** The project with all projects below it. Their live conversations go too; archived ones stay and come back in "Misc". */
export async function deleteProjectSubtree(id: string): Promise<void> {
  const db = getWorkspaceDb()
  const subtree = sql`(WITH RECURSIVE below (id) AS (
    SELECT id FROM conversationTextProjects WHERE id = ${id}
    UNION SELECT child.id FROM below JOIN conversationTextProjects child ON child.projectParentId = below.id
  ) SELECT id FROM below)`
  const [, deleted] = await db.batch([
    db.delete(conversations).where(and(isNull(conversations.archivedAt), sql`${conversations.projectId} IN ${subtree}`)),
    db.delete(projects).where(sql`${projects.id} IN ${subtree}`).returning({ id: projects.id }),
  ])
  if (deleted.length === 0)
    throw new Error('Failed to delete project')
}

/** The live conversations directly in a project; child projects keep theirs. */
export function deleteLiveConversationsOfProject(projectId: string): Promise<ConversationTextRow[]> {
  return getWorkspaceDb().delete(conversations).where(and(eq(conversations.projectId, projectId), isNull(conversations.archivedAt))).returning()
}
