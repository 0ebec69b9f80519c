import type { WorkspaceDatabase } from '../database/workspaceDatabase.ts'
import { eq, inArray, notInArray } from 'drizzle-orm'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { withWorkspaceDatabase } from '../exchange/withWorkspaceDatabase.ts'
import { DEFAULT_SKILL_ORPHANAGE_FOLDER_ID } from '../folders.ts'
import { mergeExtras } from '../mergeExtras.ts'
import { schemaSkillFolders as folders, schemaSkillPreferences as preferences } from '../schema/schema.ts'
import { useWorkspacesStore } from '../workspaces/workspacesStore.ts'
import { ensureMiscSkillFolder } from './skillFolders.ts'

/** What a workspace knows of a skill. The skill itself lies on the disk and belongs to all workspaces. */
export interface SkillPreference { isEnabled: boolean, folderId: string, tags: string[] }

const UNKNOWN: SkillPreference = { isEnabled: false, folderId: DEFAULT_SKILL_ORPHANAGE_FOLDER_ID, tags: [] }

/** By skill. Those that came onto the disk by other ways get a row; they start disabled, in "Misc". */
export async function fetchSkillPreferences(skillIds: readonly string[]): Promise<Map<string, SkillPreference>> {
  const db = getWorkspaceDb()
  const folderIds = new Set((await db.select({ id: folders.id }).from(folders)).map(({ id }) => id))
  const known = new Map((await db.select().from(preferences)).map(({ skillId, isEnabled, folderId, extras }) => [skillId, {
    isEnabled: isEnabled === 'true',
    folderId: folderId && folderIds.has(folderId) ? folderId : UNKNOWN.folderId,
    tags: Array.isArray(extras?.tags) ? extras.tags as string[] : [],
  }]))
  const missing = skillIds.filter(id => !known.has(id))
  if (missing.length)
    await db.insert(preferences).values(missing.map(skillId => ({ skillId, isEnabled: 'false', folderId: UNKNOWN.folderId }))).onConflictDoNothing()
  const found = new Map(skillIds.map(id => [id, known.get(id) ?? UNKNOWN]))
  if ([...found.values()].some(({ folderId }) => folderId === UNKNOWN.folderId))
    await ensureMiscSkillFolder()
  return found
}

export async function fetchEnabledSkillIds(): Promise<string[]> {
  const rows = await getWorkspaceDb().select({ skillId: preferences.skillId }).from(preferences).where(eq(preferences.isEnabled, 'true'))
  return rows.map(({ skillId }) => skillId)
}

/** Switches off the skills of another workspace, except those that are on in the open one: these have the user's trust. */
export async function switchOffForeignSkills(db: WorkspaceDatabase): Promise<void> {
  await db.update(preferences).set({ isEnabled: 'false' }).where(notInArray(preferences.skillId, await fetchEnabledSkillIds()))
}

/** What is not named stays. */
export async function saveSkillPreference(skillId: string, { isEnabled, folderId, tags }: Partial<SkillPreference>): Promise<void> {
  if (folderId === UNKNOWN.folderId)
    await ensureMiscSkillFolder()
  const values = { ...(isEnabled !== undefined && { isEnabled: String(isEnabled) }), ...(folderId && { folderId }) }
  await getWorkspaceDb().insert(preferences).values({ folderId: UNKNOWN.folderId, ...values, skillId, extras: tags && { tags } }).onConflictDoUpdate({
    target: preferences.skillId,
    set: { skillId, ...values, ...(tags && { extras: mergeExtras(preferences.extras, { tags }) }) },
  })
}

const forgetIn = (db: WorkspaceDatabase, skillIds: string[]) => db.delete(preferences).where(inArray(preferences.skillId, skillIds))

export async function deleteSkillPreferences(skillIds: string[]): Promise<void> {
  await forgetIn(getWorkspaceDb(), skillIds)
}

/** Another skill may come under the same name, which nobody has switched on. */
export async function deleteSkillPreferencesElsewhere(skillIds: string[]): Promise<void> {
  const { workspaces, activeWorkspace } = useWorkspacesStore()
  for (const workspace of workspaces.filter(({ id }) => id !== activeWorkspace?.id)) {
    const forgotten = await Result.from(() => withWorkspaceDatabase(workspace, db => forgetIn(db, skillIds)))
    if (forgotten.isErr)
      logWarn('Deleted skills stay switched on in a workspace', workspace.slug, forgotten.error)
  }
}
