import type { WorkspaceDatabase } from '../../database/workspaceDatabase.ts'
import type { WorkspaceRow } from '../../schema/schema.ts'
import type { WorkspaceMarker } from '../workspaceFolders.ts'
import { validate } from 'uuid'
import { generateId } from '#ui/core/generateId.ts'
import { Result } from '#ui/core/result.ts'
import { additions } from '#ui/core/room.ts'
import { withWorkspaceDatabase } from '../../exchange/withWorkspaceDatabase.ts'
import { addWorkspace } from '../workspaceOperations.ts'
import { fetchWorkspaceById, fetchWorkspaceBySlug } from '../workspaceRows.ts'
import { deriveWorkspaceSlug } from '../workspaceSlug.ts'
import { forgetForeignPictures } from './forgetForeignPictures.ts'
import { separateAgents } from './separateAgents.ts'

declare module '#ui/core/room.ts' {
  interface Room {
    /** Each switches off what would begin by itself in an imported workspace, until the user begins it. */
    restsOnArrival?: ((db: WorkspaceDatabase) => Promise<void>)[]
  }
}

/** The page finds what it keeps for a workspace by the id in its name, and deletes it with the workspace: with the id "e" nearly everything would be deleted. */
const isId = (value: unknown): value is string => validate(value)

/** Ends a pairing that has outlived its workspace: its token would go to the server that the new workspace names. */
async function makeFree(id: string): Promise<boolean> {
  return !await fetchWorkspaceById(id) && (await Result.from(async () => globalThis.desktopApi?.halyx?.clearAccessToken({ workspaceId: id }))).isOk
}

/** A name and a folder that no workspace has. */
async function deriveIdentity({ name, slug }: Pick<WorkspaceRow, 'name' | 'slug'>): Promise<{ name: string, slug: string }> {
  const isTaken = slug.trim() && await fetchWorkspaceBySlug(slug.trim())
  return { name: isTaken ? `${name}-${Date.now()}` : name, slug: await deriveWorkspaceSlug(name, { preferred: slug }) }
}

/**
 * Every workspace that comes as a file is taken in here, as somebody else may have made it: nothing in it runs, reads or sends
 * anything before the user lets it. `bringData` puts its folder in place.
 */
export async function admitWorkspace(found: WorkspaceMarker & { id?: unknown }, bringData: (slug: string) => Promise<void>): Promise<WorkspaceRow> {
  const identity = await deriveIdentity(found)
  const id = isId(found.id) && await makeFree(found.id) ? found.id : generateId()
  // Its agents get folders with a new ending, which nobody can have filled.
  const endings = [found.extras?.agentFolders ?? []].flat().map(String)
  const extras = { ...found.extras, agentFolders: [...endings, generateId().slice(-8)] }
  const added = await addWorkspace({ ...found, ...identity, id, extras }, async () => {
    await bringData(identity.slug)
    await withWorkspaceDatabase(identity, async (db) => {
      await separateAgents(db, endings.at(-1))
      await forgetForeignPictures(db)
      for (const rest of additions('restsOnArrival'))
        await rest(db)
    })
  })
  return added.unwrap()
}
