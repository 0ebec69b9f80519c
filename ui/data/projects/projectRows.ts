/*
 * Reads, creates, changes and deletes project rows, and deletes the conversations that lie in
 * them. Most single-row functions return a Result, so a failure reaches their caller as a value,
 * whereas existingProjectId and deleteProjectSubtree reject. "Misc" is the fallback: ensureProject
 * makes its row on demand, and existingProjectId relies on that when an id is null or unknown.
 * Deleting a subtree changes the database first and tells the listeners afterwards.
 */
import type { ConversationTextProjectRow, ConversationTextRow } from '../schema/schema.ts'
import { and, eq, isNull, sql } from 'drizzle-orm'
import { announceDeletion } from '#ui/core/deletions.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { announceDeletedConversations, deleteConversations, selectSplitsOf } from '../conversations/deleteConversations.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { DEFAULT_ORPHANAGE_PROJECT_ID } from '../folders.ts'
import { schemaConversationTexts as conversations, schemaConversationTextProjects as projects } from '../schema/schema.ts'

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

/** The project of that id, made when it is missing: "Misc" when it is first needed, another one under the same name when it was deleted. `folderName` translates the first. */
export function ensureProject(id = DEFAULT_ORPHANAGE_PROJECT_ID, db = getWorkspaceDb()): Promise<Result<ConversationTextProjectRow>> {
  return Result.from(async () => {
    // A taken id makes the insert do nothing, so overlapping calls end up reading the same row,
    // and a name that the project already has is kept.
    await db.insert(projects).values({ id, name: id === DEFAULT_ORPHANAGE_PROJECT_ID ? 'Misc' : t('project.orphanageProjectName') }).onConflictDoNothing()
    const [project] = await db.select().from(projects).where(eq(projects.id, id))
    return project!
  })
}

export function updateProjectRow(id: string, changes: Partial<NewProject>): Promise<Result<ConversationTextProjectRow>> {
  return Result.from(async () => {
    const [row] = await getWorkspaceDb().update(projects).set(changes).where(eq(projects.id, id)).returning()
    // An update that matches no row returns an empty list, which becomes a failed Result here.
    if (!row)
      throw new Error('Failed to update project')
    return row
  })
}

/** The project while it exists, else "Misc". */
export async function existingProjectId(id: string | null, db = getWorkspaceDb()): Promise<string> {
  const [stored] = id ? await db.select({ id: projects.id }).from(projects).where(eq(projects.id, id)) : []
  return stored ? stored.id : (await ensureProject(undefined, db)).unwrap().id
}

/** The project with all projects below it. Their live conversations go too; archived ones stay and come back in "Misc". */
export async function deleteProjectSubtree(id: string): Promise<void> {
  const db = getWorkspaceDb()
  // UNION drops ids that were already found, so the recursion ends even if parent links form a
  // loop.
  const subtree = sql`(WITH RECURSIVE below (id) AS (
    SELECT id FROM conversationTextProjects WHERE id = ${id}
    UNION SELECT child.id FROM below JOIN conversationTextProjects child ON child.projectParentId = below.id
  ) SELECT id FROM below)`
  const inSubtree = and(isNull(conversations.archivedAt), sql`${conversations.projectId} IN ${subtree}`)
  // The order matters: the splits are selected while their conversations still exist, and the
  // conversations are matched through the project rows, which therefore go last.
  const [splits, deletedConversations, deleted] = await db.batch([
    selectSplitsOf(inSubtree),
    db.delete(conversations).where(inSubtree).returning({ id: conversations.id }),
    db.delete(projects).where(sql`${projects.id} IN ${subtree}`).returning({ id: projects.id }),
  ])
  // An unknown id gives an empty subtree, so no conversation was deleted either and there is
  // nothing to announce.
  if (deleted.length === 0)
    throw new Error('Failed to delete project')
  await announceDeletedConversations(deletedConversations, splits)
  await announceDeletion('project', deleted.map(row => row.id))
}

/** The live conversations directly in a project; child projects keep theirs. */
export function deleteLiveConversationsOfProject(projectId: string): Promise<ConversationTextRow[]> {
  return deleteConversations(and(eq(conversations.projectId, projectId), isNull(conversations.archivedAt)))
}
