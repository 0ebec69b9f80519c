/*
 * Walks one story through the workspace databases: the master database is opened, a second
 * workspace gets its own file, that file is moved while it is in use, and the default one is
 * opened again. The steps build on each other, because getWorkspaceDb answers for whichever file
 * is active at that moment. The folder listing on disk and the path in the active handle show
 * where the data really lies.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getActiveWorkspaceDbHandle, getMasterWorkspaceDb, getWorkspaceDb, isWorkspaceDbHandleCurrent, moveWorkspaceDatabase, openMasterDatabase, openWorkspaceClient, switchWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'
import { schemaConversationTexts, schemaSettings, schemaWorkspaces } from '#ui/data/schema/schema.ts'
import { openStoragePage } from './storagePage.ts'

let userDataPath: string

beforeEach(() => {
  for (const level of ['debug', 'info'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  userDataPath = openStoragePage()
})
// The void makes the hook return nothing, whatever the assignment evaluates to.
afterEach(() => void (globalThis.desktopApi = undefined))

it('switches between the workspaces\' files, and follows one that is renamed', async () => {
  await openMasterDatabase()
  const work = { id: 'w', name: 'Work', slug: 'work' }
  await getMasterWorkspaceDb().insert(schemaWorkspaces).values(work)
  await getWorkspaceDb().insert(schemaSettings).values({ key: 'appearance.custom', value: 'mine' })
  await getWorkspaceDb().insert(schemaConversationTexts).values({ title: 'At home' })

  // Switching does not create a database: the file has to be made by openWorkspaceClient first,
  // and the refused attempt leaves no empty folder behind.
  await expect(switchWorkspaceDatabase('workspaces/work/vorn.cloud.db')).rejects.toThrow('location is unavailable')
  expect(readdirSync(join(userDataPath, 'data/workspaces'))).toEqual(['default'])

  await openWorkspaceClient('workspaces/work/vorn.cloud.db', [], work)
  await switchWorkspaceDatabase('workspaces/work/vorn.cloud.db', ['settings'])
  const settingKeys = (await getWorkspaceDb().select().from(schemaSettings)).map(({ key }) => key)
  expect(settingKeys).toContain('appearance.custom')
  // Only the settings were asked for in the switch, so the text saved as "At home" stays in the
  // default file.
  expect(await getWorkspaceDb().select().from(schemaConversationTexts)).toEqual([])
  // The database names its workspace, in case the file is found alone.
  expect(await getWorkspaceDb().select().from(schemaWorkspaces)).toMatchObject([work])

  const before = getActiveWorkspaceDbHandle()
  const move = moveWorkspaceDatabase('workspaces/work/vorn.cloud.db', 'workspaces/lab/vorn.cloud.db', async () => {
    await globalThis.desktopApi!.sendAndReceive('workspaceStorage:pathMove', { sourcePath: 'workspaces/work', destinationPath: 'workspaces/lab' })
  })
  // The move is not awaited yet, so this insert falls into it and must end up in the file under
  // its new name.
  await getWorkspaceDb().insert(schemaConversationTexts).values({ title: 'Written while it moved' })
  await move
  expect(isWorkspaceDbHandleCurrent(before)).toBe(false)
  expect(await getWorkspaceDb().select().from(schemaConversationTexts)).toMatchObject([{ title: 'Written while it moved' }])
  expect(readdirSync(join(userDataPath, 'data/workspaces')).sort()).toEqual(['default', 'lab'])

  await expect(switchWorkspaceDatabase('workspaces/no slug/vorn.cloud.db')).rejects.toThrow()
  // A failed switch keeps the earlier database active.
  expect(getActiveWorkspaceDbHandle().dbPath).toBe('workspaces/lab/vorn.cloud.db')
  await switchWorkspaceDatabase('workspaces/default/vorn.cloud.db')
  expect(await getWorkspaceDb().select().from(schemaConversationTexts)).toMatchObject([{ title: 'At home' }])
})
