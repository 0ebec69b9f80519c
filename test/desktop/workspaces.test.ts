/*
 * Runs the workspaces store against folders and database files on disk, and checks both what the
 * store reports and what lies in the folders. A restart is imitated by a fresh Pinia followed by
 * `ensureLoaded`, while the files and the master database stay as they were. A failing disk is
 * imitated by wrapping `desktopApi.sendAndReceive` so that chosen calls throw, and the real
 * function is put back before the outcome is read. The tests share one storage folder and may
 * leave workspaces in it, so each test uses names that no other one uses.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { eq } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { WORKSPACE_MARKER_FILE_NAME } from '#shared/channels/workspaceStorage.ts'
import { noteAgentWork } from '#ui/agent/agents/conversationFiles.ts'
import { requestAgents } from '#ui/agent/agents/requestAgents.ts'
import { onDeleted } from '#ui/core/deletions.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { removeUnnamedFiles } from '#ui/data/attachments/arrivingFiles.ts'
import { saveAttachments } from '#ui/data/attachments/attachments.ts'
import { getMasterWorkspaceDb, getWorkspaceDb, MASTER_DB_PATH, switchWorkspaceDatabase } from '#ui/data/database/workspaceDb.ts'
import { configureWorkspacePassphrase, isWorkspaceUnlocked } from '#ui/data/lock/workspaceLock.ts'
import { schemaConversationTextChatSplits, schemaConversationTexts, schemaLanguageModelsProviders, schemaWorkspaces } from '#ui/data/schema/schema.ts'
import { fetchSettingValueByKey, saveSettingValueByKey } from '#ui/data/settings/settingRows.ts'
import { DEFAULT_VORN_WORKSPACE_ID } from '#ui/data/workspaces/workspacePaths.ts'
import { fetchWorkspaceById, insertWorkspaces, updateWorkspaceRow } from '#ui/data/workspaces/workspaceRows.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { openStoragePage } from './storagePage.ts'

// Vitest lifts this above the imports, so `noteAgentWork` gets the mock too, and its requests can
// be read back from the calls.
vi.mock('#ui/agent/agents/requestAgents.ts', () => ({ requestAgents: vi.fn(async () => []) }))

let workspacesFolder: string

beforeAll(() => {
  workspacesFolder = join(openStoragePage(), 'data/workspaces')
})
beforeEach(async () => {
  for (const level of ['debug', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  // The new Pinia has a store with nothing loaded, so the list is read again. The switch then
  // makes each test start in the default workspace, whichever one the test before left open.
  setActivePinia(createPinia())
  await useWorkspacesStore().ensureLoaded()
  await useWorkspacesStore().switchWorkspace(DEFAULT_VORN_WORKSPACE_ID)
})

/**
 * The database is looked up at each call, so the row goes to the workspace that is open then.
 * Drizzle runs the insert only when the result is awaited.
 */
const write = (title: string) => getWorkspaceDb().insert(schemaConversationTexts).values({ title })
const titles = async () => (await getWorkspaceDb().select().from(schemaConversationTexts)).map(({ title }) => title)
const open = async (name: string) => (await useWorkspacesStore().createWorkspaceAndSwitch({ name })).unwrap()

describe('workspaces', () => {
  it('keep their data when renamed, and a new one under the old name starts empty', async () => {
    const store = useWorkspacesStore()
    const work = await open('Work')
    await write('secret plans')
    await configureWorkspacePassphrase('correct horse', 1000)
    // The folder moves while its database is open and unlocked; the rows must stay readable and
    // the lock open, without asking for the passphrase again.
    expect((await store.updateWorkspace(work.id, { name: 'Lab' })).isOk).toBe(true)
    expect(store.activeWorkspace).toMatchObject({ name: 'Lab', slug: 'lab' })
    expect(await titles()).toEqual(['secret plans'])
    expect(isWorkspaceUnlocked()).toBe(true)

    // The rename took the first workspace to "lab", so the slug "work" is free again. Neither the
    // rows nor the unlocked state may pass to the new owner of the name.
    expect(await open('Work')).toMatchObject({ slug: 'work' })
    expect(await titles()).toEqual([])
    expect(isWorkspaceUnlocked()).toBe(false)

    // After a restart the same workspace is open.
    setActivePinia(createPinia())
    await useWorkspacesStore().ensureLoaded()
    expect(useWorkspacesStore().activeWorkspace).toMatchObject({ slug: 'work' })
    await useWorkspacesStore().switchWorkspace(work.id)
    expect(await titles()).toEqual(['secret plans'])
    // What is pending is the workspace that was left, the new "work", and not the locked one being
    // opened, whose slug is now "lab".
    expect(useWorkspacesStore().getPendingLockedWorkspaceSwitch()).toMatchObject({ slug: 'work' })
  })

  it('leave nothing behind when deleted while open, and never open a folder that was left', async () => {
    const store = useWorkspacesStore()
    const play = await open('Play')
    await write('old')
    expect((await store.deleteWorkspace(play.id))?.isOk).toBe(true)
    expect(store.activeWorkspace?.id).toBe(DEFAULT_VORN_WORKSPACE_ID)
    // This query runs before the folder is looked at, so that the test also notices when work on
    // the database after the deletion brings the folder back.
    await titles()
    expect(readdirSync(workspacesFolder)).not.toContain('play')

    // No row lists this folder, but its name is taken on the disk. The slug therefore has to be
    // "play-2", as the database in "play" would otherwise be opened as the new one's.
    mkdirSync(join(workspacesFolder, 'play'))
    writeFileSync(join(workspacesFolder, 'play/vorn.cloud.db'), 'left by a failed deletion')
    expect(await open('Play')).toMatchObject({ slug: 'play-2' })
    expect((await store.deleteWorkspace(DEFAULT_VORN_WORKSPACE_ID))?.isErr).toBe(true)
  })

  it('are read for what is kept elsewhere before they are deleted, and go also when that fails', async () => {
    const store = useWorkspacesStore()
    const steps: string[] = []
    // The callback has two stages: it runs while the folder is still there, and the function it
    // returns runs once the folder is gone.
    const close = openRoomForTest({
      workspaceRemains: [async ({ slug }) => {
        // Throwing here means that there is no second stage for this workspace; its deletion must
        // succeed and be announced all the same.
        if (slug === 'damaged')
          throw new Error('file is not a database')
        steps.push(`noted ${existsSync(join(workspacesFolder, slug))}`)
        return async () => void steps.push(`forgotten ${existsSync(join(workspacesFolder, slug))}`)
      }],
    })
    const stopListening = onDeleted('workspace', ids => steps.push(`announced ${ids.length}`))
    for (const name of ['Client', 'Damaged'])
      expect((await store.deleteWorkspace((await open(name)).id))?.isOk).toBe(true)
    // "Client" gives the first three entries: noted with its folder present, announced, forgotten
    // with its folder gone. "Damaged" throws before it can note anything and adds only the last
    // one.
    expect(steps).toEqual(['noted true', 'announced 1', 'forgotten false', 'announced 1'])
    // Both registrations have to end here, or deletions in later tests would still reach these
    // callbacks.
    stopListening()
    close()
  })

  it('take along what their agents have written, unless a copy of them has the same chat', async () => {
    async function addAgentChat(id: string): Promise<void> {
      await getWorkspaceDb().insert(schemaConversationTexts).values({ id, title: id, type: 'agentMode' })
      await getWorkspaceDb().insert(schemaConversationTextChatSplits).values({ id, conversationId: id })
    }
    const close = openRoomForTest({ workspaceRemains: [noteAgentWork] })
    // This goes to the default workspace, which `beforeEach` has opened; the two chats after it go
    // to "Copy". When "Copy" is deleted, "in both" still has a chat in the default one, so only
    // the files of "new" may be requested for deletion.
    await addAgentChat('in both')
    const { id } = await open('Copy')
    await addAgentChat('in both')
    await addAgentChat('new')
    await useWorkspacesStore().deleteWorkspace(id)
    expect(vi.mocked(requestAgents).mock.calls).toEqual([['agents:deleteFiles', { conversationIds: ['new'] }]])
    close()
  })

  // The marker file decides: with none the folder counts as half made, with the slug "elsewhere"
  // it belongs to another name, and only the slug "new" matches the folder and gets it listed.
  it.each([['half made', undefined, false], ['brought under another name', 'elsewhere', false], ['whole', 'new', true]])('are %s when the program ends before they are listed', async (_, markedSlug, isKept) => {
    const folder = join(workspacesFolder, 'new')
    // `mkdirSync` throws when the folder exists, so each case relies on the one before having left
    // no "new" behind.
    mkdirSync(folder)
    // A copy of a real database, so that the three cases differ in nothing but the marker.
    writeFileSync(join(folder, 'vorn.cloud.db'), readFileSync(join(workspacesFolder, 'default/vorn.cloud.db')))
    if (markedSlug)
      writeFileSync(join(folder, WORKSPACE_MARKER_FILE_NAME), JSON.stringify({ name: 'New', slug: markedSlug }))
    // This is the state between making the folder and listing it: the slug is noted as unfinished
    // and no row exists yet.
    await saveSettingValueByKey('workspaces.unfinished', 'new')

    setActivePinia(createPinia())
    await useWorkspacesStore().ensureLoaded()
    const listed = useWorkspacesStore().workspaces.find(({ slug }) => slug === 'new')
    // Folder and row have to go together: a folder without a row, or a row without a folder, fails
    // here.
    expect([readdirSync(workspacesFolder).includes('new'), listed !== undefined]).toEqual([isKept, isKept])
    if (listed)
      await useWorkspacesStore().deleteWorkspace(listed.id)
    // The note must be cleared whether the folder was kept or removed, or the next start would
    // deal with the same slug again.
    expect((await fetchSettingValueByKey('workspaces.unfinished')).unwrap()).toBeNull()
  })

  it('find their data again when the program ended in the middle of a rename', async () => {
    const half = await open('Half')
    await write('not lost')
    await useWorkspacesStore().switchWorkspace(DEFAULT_VORN_WORKSPACE_ID)
    // Only the folder is moved, past the store, so the row still has the slug "half" while the
    // files lie in "whole".
    await globalThis.desktopApi!.sendAndReceive('workspaceStorage:pathMove', { sourcePath: 'workspaces/half', destinationPath: 'workspaces/whole' })

    setActivePinia(createPinia())
    await useWorkspacesStore().ensureLoaded()
    await useWorkspacesStore().switchWorkspace(half.id)
    expect(await titles()).toEqual(['not lost'])
    // Finding the rows is not enough: the folder must not stay under the name that the row does
    // not have.
    expect(readdirSync(workspacesFolder)).not.toContain('whole')
  })

  it('are listed again when the list was lost with the default one, unless they were deleted', async () => {
    const lost = await open('Lost')
    await write('still there')
    await useWorkspacesStore().switchWorkspace(DEFAULT_VORN_WORKSPACE_ID)
    // Only the row goes; the folder and its database stay, as when the master database is lost.
    await getMasterWorkspaceDb().delete(schemaWorkspaces).where(eq(schemaWorkspaces.id, lost.id))
    mkdirSync(join(workspacesFolder, 'deleted'))
    // This text is not a database, so the folder has the right file name but nothing a workspace
    // could be restored from.
    writeFileSync(join(workspacesFolder, 'deleted/vorn.cloud.db'), 'left by a failed deletion')

    setActivePinia(createPinia())
    const store = useWorkspacesStore()
    await store.ensureLoaded()
    // Id and name have to be the old ones, so they must have been kept somewhere other than in the
    // deleted row.
    expect(store.workspaces.find(({ slug }) => slug === 'lost')).toMatchObject({ id: lost.id, name: 'Lost' })
    expect(store.workspaces.some(({ slug }) => slug === 'deleted')).toBe(false)
    await store.switchWorkspace(lost.id)
    expect(await titles()).toEqual(['still there'])
  })

  it('on a disk of the user\'s get a folder name that is free there, and can be given up when the disk is away', async () => {
    const storageParentPath = join(workspacesFolder, '../../disk')
    // The folder "photos" is already the user's own. Creating a workspace of that name there is
    // refused, while renaming one to it later takes the free name "photos-2".
    mkdirSync(join(storageParentPath, 'photos/2026'), { recursive: true })
    const store = useWorkspacesStore()
    expect((await store.createWorkspaceOnly({ name: 'Photos', storageParentPath })).isErr).toBe(true)
    // The next start would delete the folder of a workspace that is noted here.
    expect((await fetchSettingValueByKey('workspaces.unfinished')).unwrap()).toBeNull()
    const pictures = (await store.createWorkspaceAndSwitch({ name: 'Pictures', storageParentPath })).unwrap()
    await write('kept')
    expect((await store.updateWorkspace(pictures.id, { name: 'Photos' })).unwrap()).toMatchObject({ name: 'Photos', slug: 'photos-2' })
    expect(await titles()).toEqual(['kept'])

    // Without the disk, the workspace is only taken off the list, and the user is told where its files are.
    renameSync(storageParentPath, `${storageParentPath}-unplugged`)
    expect((await store.deleteWorkspace(pictures.id))?.unwrap()).toEqual({ reasons: [], unreachableFolder: join(storageParentPath, 'photos-2') })
    expect(store.activeWorkspace?.id).toBe(DEFAULT_VORN_WORKSPACE_ID)
    // Giving the workspace up must not touch its files: they are all still there when the disk
    // comes back.
    expect(readdirSync(`${storageParentPath}-unplugged/photos-2`)).toContain('vorn.cloud.db')
  })

  it('keep their attachments when another one is opened while the start looks for files that nothing names', async () => {
    const { slug } = await open('Files')
    const names = Array.from({ length: 30 }, (_, index) => `${index}.txt`)
    // These rows name the files in the database of "Files" only; the default workspace knows none
    // of them.
    for (const fileId of names)
      await Result.orThrow(saveAttachments([{ type: 'document', name: fileId, fileId }]))
    for (const folder of ['arriving', 'attachments']) {
      mkdirSync(join(workspacesFolder, slug, folder))
      names.forEach(name => writeFileSync(join(workspacesFolder, slug, folder, name), ''))
    }
    // The switch happens while the cleaning is under way. If the cleaning asked whichever database
    // is open for the names, it would get the default one's and take all 30 attachments for
    // unnamed. Only "arriving" may end up empty.
    await Promise.all([removeUnnamedFiles(slug), useWorkspacesStore().switchWorkspace(DEFAULT_VORN_WORKSPACE_ID)])
    expect(['arriving', 'attachments'].map(folder => readdirSync(join(workspacesFolder, slug, folder)).length)).toEqual([0, names.length])
  })

  it('stay in the list when their files cannot be deleted', async () => {
    const store = useWorkspacesStore()
    const stuck = await open('In use')
    await write('still here')
    const { sendAndReceive } = globalThis.desktopApi!
    globalThis.desktopApi!.sendAndReceive = (async (channel: never, ...args: never) => {
      // Only deleting files fails; all other calls pass through, so the databases can still be
      // opened and read.
      if (channel === 'workspaceStorage:fileDelete')
        throw new Error('EBUSY')
      return sendAndReceive(channel, ...args)
    }) as unknown as typeof sendAndReceive
    // The failure has to come back as a result, and the workspace has to be open again with its
    // rows, not merely listed.
    expect((await store.deleteWorkspace(stuck.id))?.isErr).toBe(true)
    globalThis.desktopApi!.sendAndReceive = sendAndReceive
    expect(store.activeWorkspace).toMatchObject({ name: 'In use' })
    expect(await titles()).toEqual(['still here'])
  })

  it('leave the list at the next start when the program was killed while they were deleted', async () => {
    const gone = await open('Gone')
    const kept = await open('Kept')
    const { sendAndReceive } = globalThis.desktopApi!
    let rowAtKill: typeof gone | undefined
    globalThis.desktopApi!.sendAndReceive = (async (channel: never, ...args: never) => {
      // Reads the row in the middle of the deletion, just before files go, to have it as a killed
      // program would leave it.
      if (channel === 'workspaceStorage:fileDelete')
        rowAtKill = await fetchWorkspaceById(gone.id)
      return sendAndReceive(channel, ...args)
    }) as unknown as typeof sendAndReceive
    await useWorkspacesStore().deleteWorkspace(gone.id)
    globalThis.desktopApi!.sendAndReceive = sendAndReceive
    // The deletion has run to its end by now, so putting the row back gives a workspace whose
    // files are gone. "Kept" gets the same `extras` but still has its files, so it must stay in
    // the list and lose them.
    await insertWorkspaces([rowAtKill!])
    await updateWorkspaceRow(kept.id, { extras: rowAtKill!.extras })

    setActivePinia(createPinia())
    const store = useWorkspacesStore()
    await store.ensureLoaded()
    expect(store.workspaces.some(({ id }) => id === gone.id)).toBe(false)
    expect(store.workspaces.find(({ id }) => id === kept.id)).toMatchObject({ extras: {} })
  })

  it('keep their name and data when the folder cannot be moved', async () => {
    const store = useWorkspacesStore()
    const stuck = await open('Stuck')
    await write('still here')
    const { sendAndReceive } = globalThis.desktopApi!
    globalThis.desktopApi!.sendAndReceive = (async (channel: never, ...args: never) => {
      if (channel === 'workspaceStorage:pathMove')
        throw new Error('EBUSY')
      return sendAndReceive(channel, ...args)
    }) as unknown as typeof sendAndReceive
    // The name alone could still be saved, but name and slug change together or not at all.
    expect((await store.updateWorkspace(stuck.id, { name: 'Moved' })).isErr).toBe(true)
    globalThis.desktopApi!.sendAndReceive = sendAndReceive
    expect(store.activeWorkspace).toMatchObject({ name: 'Stuck', slug: 'stuck' })
    expect(await titles()).toEqual(['still here'])
  })

  it('give way to the default one at the start when the last one cannot be opened, and say so', async () => {
    vi.stubGlobal('window', new EventTarget())
    const gone = await open('On a disk')
    // This goes past the store, which therefore still has "On a disk" as the workspace to open at
    // the next start.
    await switchWorkspaceDatabase(MASTER_DB_PATH)
    const { sendAndReceive } = globalThis.desktopApi!
    globalThis.desktopApi!.sendAndReceive = (async (channel: never, ...args: [{ dbPath?: string }]) => {
      // Fails each call that names this workspace's database and lets those for the master
      // database through, so the list itself can be loaded.
      if (args[0].dbPath?.includes(gone.slug))
        throw new Error('The disk is unplugged')
      return sendAndReceive(channel, ...args as never)
    }) as unknown as typeof sendAndReceive
    setActivePinia(createPinia())
    await useWorkspacesStore().ensureLoaded()
    globalThis.desktopApi!.sendAndReceive = sendAndReceive
    expect(useWorkspacesStore().activeWorkspace?.id).toBe(DEFAULT_VORN_WORKSPACE_ID)
    // Falling back must leave a complete state: without a context, nothing could write to the
    // default workspace.
    expect(useWorkspacesStore().captureWorkspaceDbContext()).toBeDefined()
    expect(sessionStorage.getItem('__loadToast__')).toContain('The disk is unplugged')
  })

  it('tell a slow writer that another one was open meanwhile', async () => {
    const store = useWorkspacesStore()
    const context = store.captureWorkspaceDbContext()!
    expect(store.isWorkspaceDbContextCurrent(context)).toBe(true)

    const other = (await store.createWorkspaceOnly({ name: 'Other' })).unwrap()
    expect(store.activeWorkspace?.id).toBe(DEFAULT_VORN_WORKSPACE_ID)
    // A context exists only for the open workspace, and `createWorkspaceOnly` has not opened this
    // one.
    expect(store.captureWorkspaceDbContext(other.id)).toBeUndefined()
    expect((await store.createWorkspaceOnly({ name: 'Other' })).isErr).toBe(true)

    // The second switch is asked for before the first has ended. They must take effect in the
    // order of the calls, so the default one is open at the end.
    const switching = Promise.all([store.switchWorkspace(other.id), store.switchWorkspace(DEFAULT_VORN_WORKSPACE_ID)])
    await switching
    expect(store.activeWorkspace?.id).toBe(DEFAULT_VORN_WORKSPACE_ID)
    // The same workspace is open as when the context was taken, yet it no longer counts, because
    // another was open in between. Comparing ids alone would miss that.
    expect(store.isWorkspaceDbContextCurrent(context)).toBe(false)
    expect(store.isWorkspaceDbContextCurrent(store.captureWorkspaceDbContext()!)).toBe(true)
  })

  it('hold no secret in clear once they have a passphrase', async () => {
    await open('Vault')
    await getWorkspaceDb().insert(schemaLanguageModelsProviders).values({ name: 'Vendor', providerId: 'vendor', credentials: { apiKey: 'sk-very-secret-key' } })
    const folder = join(workspacesFolder, 'vault')
    // Searches the bytes of each file in the folder, since SQLite may keep rows in files beside
    // the database.
    const isOnDisk = () => readdirSync(folder).some(name => readFileSync(join(folder, name)).includes('sk-very-secret-key'))
    // Shows that the search does find the key while it is in clear; without this, the last check
    // could pass for the wrong reason.
    expect(isOnDisk()).toBe(true)
    expect((await configureWorkspacePassphrase('correct horse', 1000)).isOk).toBe(true)
    expect(isOnDisk()).toBe(false)
  })
})
