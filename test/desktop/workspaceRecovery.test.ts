/*
 * Exercises bringing workspaces back into the running app from database bytes or an archive, and
 * stopping an export halfway. One storage folder is opened for the whole run, so workspaces left
 * by one test still lie there in the next, while each test starts with a fresh Pinia store
 * switched to the default workspace. The usual path is to make a workspace holding one
 * conversation, read its database as bytes over the desktop channel, change the live rows, and
 * feed the bytes back through the store. Results are read through getWorkspaceDb, which answers
 * for the workspace active at that moment, so the order of switches decides which database an
 * insert or a check meets.
 */
import { randomBytes } from 'node:crypto'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { inArray, ne } from 'drizzle-orm'
import { createPinia, setActivePinia } from 'pinia'
import { beforeAll, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createAgentsArea } from '#main/agents/agentsArea.ts'
import { folderIdOf } from '#ui/agent/agents/conversationFiles.ts'
import { rememberFolder } from '#ui/agent/agents/lastChoices.ts'
import { isTrustedFolder } from '#ui/agent/agents/trustedFolders.ts'
import { agent } from '#ui/agent/room.ts'
import { Result } from '#ui/core/result.ts'
import { openRoomForTest } from '#ui/core/room.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'
import { schemaAttachments, schemaConversationTextChatSplits, schemaConversationTexts, schemaKnowledgeStacks, schemaLanguageModelsProviders, schemaSettings, schemaShadowPersonaQueue, schemaSkillPreferences, schemaUserPersonas, schemaWorkspaces } from '#ui/data/schema/schema.ts'
import { fetchEnabledSkillIds } from '#ui/data/skills/skillPreferences.ts'
import { exportAllData } from '#ui/data/workspaces/archives/allData.ts'
import { nativeArchives } from '#ui/data/workspaces/archives/nativeArchives.ts'
import { workspaceMarkerText } from '#ui/data/workspaces/workspaceFolders.ts'
import { DEFAULT_VORN_WORKSPACE_ID } from '#ui/data/workspaces/workspacePaths.ts'
import { fetchAllWorkspaces } from '#ui/data/workspaces/workspaceRows.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { isStoppedByUser } from '#ui/knowledge/records/usersPause.ts'
import { knowledge } from '#ui/knowledge/room.ts'
import { models } from '#ui/models/room.ts'
import { personas } from '#ui/personas/room.ts'
import { prompts } from '#ui/prompts/room.ts'
import { tools } from '#ui/tools/room.ts'
import { log } from './agentsClient.ts'
import { openStoragePage } from './storagePage.ts'

/**
 * Root of everything on disk here: databases lie under data/workspaces, the agents' own folders
 * under agents/sessions.
 */
let folder: string

// The agents area is given the same root as the storage, so that an import can meet real session
// folders on the disk.
beforeAll(() => {
  folder = openStoragePage(userDataPath => [createAgentsArea({ userDataPath, log, notifyToWindow() {} })])
})
beforeEach(async () => {
  // Log output is swallowed, also that of the cases which fail on purpose.
  for (const level of ['debug', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  // Pinia has to be active before the store is first asked for, and the list loaded before a
  // switch. The switch itself is needed because an earlier test may have ended in a workspace of
  // its own.
  setActivePinia(createPinia())
  await useWorkspacesStore().ensureLoaded()
  await useWorkspacesStore().switchWorkspace(DEFAULT_VORN_WORKSPACE_ID)
})

/**
 * The rows come in no fixed order, so this suits checks that expect a single title.
 */
const titles = async () => (await getWorkspaceDb().select().from(schemaConversationTexts)).map(({ title }) => title)

/**
 * Fetches the whole database file of one workspace by its slug; the path is relative to the data
 * folder, and Home has the slug 'default'.
 */
async function readDatabase(slug: string): Promise<Uint8Array<ArrayBuffer>> {
  const { data } = await globalThis.desktopApi!.sendAndReceive('workspaceStorage:dbExport', { dbPath: `workspaces/${slug}/vorn.cloud.db` })
  return new Uint8Array(data)
}

/**
 * Leaves the new workspace active, and reads the bytes after the insert. They hold the 'plans'
 * conversation and nothing that a test adds later, which is how a test tells the old state from
 * the live one.
 */
async function makeWorkspace(name: string) {
  const store = useWorkspacesStore()
  const work = (await store.createWorkspaceAndSwitch({ name })).unwrap()
  await getWorkspaceDb().insert(schemaConversationTexts).values({ title: 'plans' })
  return { store, work, dbBytes: await readDatabase(work.slug) }
}

it('makes a workspace of its own of a found database, and gives the open one an older state back', async () => {
  const { store, work, dbBytes } = await makeWorkspace('Work')
  // The source workspace still exists at this point, so the import must come out with another id
  // and a numbered name instead of replacing it.
  const found = (await store.importWorkspaceFromRecoveredDb({ workspace: work, dbBytes })).unwrap()
  expect(found.id).not.toBe(work.id)
  expect(found.name).toMatch(/^Work-\d+$/)
  expect(readdirSync(join(folder, 'data/workspaces', found.slug))).toContain('vorn.workspace.json')

  // This row is missing from the bytes, so a restore that merged instead of replacing would leave
  // two titles.
  await getWorkspaceDb().insert(schemaConversationTexts).values({ title: 'later' })
  await Result.orThrow(store.restoreActiveWorkspaceFromRecoveredDb(dbBytes))
  expect(await titles()).toEqual(['plans'])

  await store.switchWorkspace(found.id)
  expect(await titles()).toEqual(['plans'])
  // The imported bytes carried a row describing the workspace they were read from. The copy must
  // hold exactly one row, and that must describe the copy.
  expect(await getWorkspaceDb().select().from(schemaWorkspaces)).toMatchObject([{ id: found.id, name: found.name, slug: found.slug }])
})

it('takes a workspace back under its own id, by which copies elsewhere know it, but under none that only looks like one', async () => {
  const { store, work, dbBytes } = await makeWorkspace('Away')
  // Deleting the workspace frees its id, without which the import below could not take it back.
  await store.deleteWorkspace(work.id)
  const importAs = async (id: string) => {
    // Stands in for a real zip: one folder with a sound database that claims the given id. The
    // marker text remains that of the deleted workspace, whichever id is claimed.
    vi.spyOn(nativeArchives, 'open').mockResolvedValue({
      folders: [{ name: 'away', database: { isSound: true, schemaTime: 1, workspaces: [{ ...work, id }] } }],
      readText: async () => workspaceMarkerText(work),
      async place(_, slug) {
        // Without the recursive option this throws when the folder exists, so an import that chose
        // a slug already in use would fail here.
        mkdirSync(join(folder, 'data/workspaces', slug))
        writeFileSync(join(folder, 'data/workspaces', slug, 'vorn.cloud.db'), dbBytes)
      },
      replaceAll: async () => {},
      close: async () => {},
    })
    // The blob can be empty because the replaced open does not look at it.
    return (await store.importZippedWorkspaceFile(new Blob())).unwrap().id
  }
  // The order of these three matters. 'e' is made of a hexadecimal digit but is no whole id, so a
  // new one of 36 characters is given. The real id is free and is taken back. The third import
  // finds it in use by the second and has to get another.
  expect(await importAs('e')).toMatch(/^[\da-f-]{36}$/)
  expect(await importAs(work.id)).toBe(work.id)
  expect(await importAs(work.id)).not.toBe(work.id)
})

it('lets no workspace that arrives share its agents with another one, nor go on before they have asked', async () => {
  // Opens a room with the agents' arrival steps alone, and hands the function that closes it to
  // the test runner, so it is closed even when an expectation fails.
  onTestFinished(openRoomForTest({ restsOnArrival: agent.restsOnArrival }))
  const { store, work } = await makeWorkspace('Code')
  // The update has no condition, as 'plans' is the one conversation in this workspace.
  const [conversation] = await getWorkspaceDb().update(schemaConversationTexts).set({ type: 'agentMode' }).returning()
  // Builds both the stored rows and the expected ones. The id doubles as the session id, and
  // passing undefined for the path picks the worktree default, so chat('deleted', undefined,
  // 'ask') is the stored row with nothing but its mode changed.
  const chat = (id: string, workspacePath = '/code/.vorn/worktrees/one', modeId = 'bypassPermissions') =>
    ({ id, conversationId: conversation!.id, agentId: 'claude', agentSessionId: id, agentSessionSource: 'own', workspacePath, extras: { isHidden: true, agentModeLastReplies: {}, agentModeSessionRuntimeModeId: modeId } as never })
  // An agent's folder on this computer, named after the conversation. The third chat below has a
  // path with the same ending but another computer's beginning.
  const ownFolder = join(folder, 'agents/sessions/claude', conversation!.id)
  mkdirSync(ownFolder, { recursive: true })
  writeFileSync(join(ownFolder, 'plan.md'), '')
  await getWorkspaceDb().insert(schemaConversationTextChatSplits).values([chat('shared'), chat('deleted'), chat('without folder', `/another/computer/agents/sessions/claude/${conversation!.id}`)])
  const dbBytes = await readDatabase(work.slug)
  // The bytes hold three chats, the source workspace now just 'shared'. An import therefore finds
  // one session that another workspace still uses and one that nobody else claims.
  await getWorkspaceDb().delete(schemaConversationTextChatSplits).where(ne(schemaConversationTextChatSplits.id, 'shared'))
  const importAgain = async () => store.switchWorkspace((await store.importWorkspaceFromRecoveredDb({ workspace: work, dbBytes })).unwrap().id)
  const chats = () => getWorkspaceDb().select().from(schemaConversationTextChatSplits).orderBy(schemaConversationTextChatSplits.id)

  const copy = await importAgain()
  // 'deleted' keeps its session and worktree, as no other workspace has it. 'shared' gives up its
  // session and goes from the worktree back to /code, and 'without folder' loses session and path.
  // All that kept a mode are set from bypassPermissions to 'ask'.
  expect(await chats()).toMatchObject([
    chat('deleted', undefined, 'ask'),
    { id: 'shared', agentSessionId: null, agentSessionSource: null, workspacePath: '/code', extras: { isHidden: true, agentModeSessionRuntimeModeId: 'ask' } },
    { id: 'without folder', agentSessionId: null, workspacePath: null },
  ])
  // New folders for agents get another name in the copy, so that they are empty.
  expect(folderIdOf('c', store.activeWorkspace)).toMatch(/^c-[\da-f]{8}$/)
  // The source workspace must come through the import unchanged: same session, same mode, and
  // folder names without a suffix.
  await store.switchWorkspace(work.id)
  expect(await chats()).toMatchObject([chat('shared')])
  expect(folderIdOf('c', store.activeWorkspace)).toBe('c')

  // With both workspaces deleted, the agents of an import keep their folders. The user must trust these anew, as the files may be others than before.
  rememberFolder(ownFolder)
  await store.deleteWorkspace(copy!.id)
  await store.deleteWorkspace(work.id)
  await importAgain()
  // Now 'shared' keeps session and worktree as well, because no other workspace holds them. The
  // path from another computer is turned into the folder with the same ending on this one. The
  // mode is still lowered to 'ask'.
  expect(await chats()).toMatchObject([chat('deleted', undefined, 'ask'), chat('shared', undefined, 'ask'), chat('without folder', ownFolder, 'ask')])
  expect(isTrustedFolder(ownFolder)).toBe(false)
  expect(folderIdOf('c', store.activeWorkspace)).toMatch(/^c-[\da-f]{8}$/)
})

it('lets nothing in a workspace that arrives begin by itself', async () => {
  // Gathers the arrival steps of five rooms into one list; those of the agent room are covered by
  // the test above.
  const rests = [knowledge, models, personas, prompts, tools].flatMap(({ restsOnArrival }) => restsOnArrival!)
  onTestFinished(openRoomForTest({ restsOnArrival: rests }))
  const { store, work } = await makeWorkspace('Theirs')
  // This handle belongs to 'Theirs', so all rows below have to be written before the bytes are
  // read and the workspace is switched.
  const db = getWorkspaceDb()
  const files = [{ id: 'f', name: 'f', path: '/home/me/secret.txt', processingStatus: 'completed' as const, loadMode: 'sync' as const }, { id: 'copy', name: 'c', path: '/gone', processingStatus: 'completed' as const, loadMode: 'static' as const }]
  const folders = [{ id: 'd', name: 'd', path: '/home/me', processingStatus: 'completed' as const, watchMode: 'watchCompose' as const }]
  // Two forms of stack: 'classic' has no ks2 entry and must have its load and watch modes changed,
  // 'new' has one and must be stopped as a whole.
  await db.insert(schemaKnowledgeStacks).values([{ title: 'classic', files, folders }, { title: 'new', files, extras: { ks2: {} } }])
  // Both skills arrive enabled. What sets them apart is that 'mine' is also enabled in the default
  // workspace further down, before the import.
  await db.insert(schemaSkillPreferences).values(['mine', 'theirs'].map(skillId => ({ skillId, isEnabled: 'true' })))
  const chosenByOthers = ['pellore.commandPaths', 'modelSquad.assignments', 'knowledgeStack.composeDefaults']
  await db.insert(schemaSettings).values(chosenByOthers.map(key => ({ key, value: '[{"command":"node","path":"./theirs"}]' })))
  const watched = { shadowPersonaId: 's', isActive: true, monitoredSplits: ['a'] }
  // The counter stands at 3 and must arrive as 0, while the persona stays active with the same
  // splits.
  await db.update(schemaConversationTexts).set({ shadowPersonaSettings: { ...watched, messageCountSinceProcess: 3 } })
  await db.insert(schemaShadowPersonaQueue).values({ conversationId: 'c', shadowPersonaId: 's', status: 'queued', priority: 'high' })
  // An image held in the row itself needs no request to show, unlike the http addresses beside it.
  // The stored image and the icon name must survive, the addresses must not.
  const stored = 'data:image/png;base64,AA=='
  await db.insert(schemaUserPersonas).values([{ name: 'a', avatarImageDataUrl: 'http://theirs/face' }, { name: 'b', avatarImageDataUrl: stored }])
  await db.insert(schemaLanguageModelsProviders).values([{ name: 'a', providerId: 'openai', logo: 'http://theirs/logo' }, { name: 'b', providerId: 'openai', logo: stored }, { name: 'c', providerId: 'openai', logo: 'IconOpenAI' }])
  await db.insert(schemaAttachments).values({ type: 'webpage', name: 'Page', fileId: 'f', metadata: { thumbnailUrl: 'http://theirs/page', thumbnailDataUrl: stored, openGraph: { image: 'http://theirs/card', title: 'Page' } } })
  const dbBytes = await readDatabase(work.slug)
  await store.switchWorkspace(DEFAULT_VORN_WORKSPACE_ID)
  await getWorkspaceDb().insert(schemaSkillPreferences).values({ skillId: 'mine', isEnabled: 'true' })
  await store.switchWorkspace((await store.importWorkspaceFromRecoveredDb({ workspace: work, dbBytes })).unwrap().id)

  const [classic, current] = await getWorkspaceDb().select().from(schemaKnowledgeStacks).orderBy(schemaKnowledgeStacks.title)
  // Loading by 'sync' becomes 'dynamic' and watching becomes 'manual', whereas 'static' stays as
  // it is.
  expect(classic).toMatchObject({ files: [{ loadMode: 'dynamic' }, { loadMode: 'static' }], folders: [{ watchMode: 'manual' }] })
  // The newer stack keeps its files word for word, 'sync' included; what holds it back is that it
  // counts as stopped by the user.
  expect(current).toMatchObject({ files })
  expect(isStoppedByUser(current!)).toBe(true)
  expect(await fetchEnabledSkillIds()).toEqual(['mine'])
  expect(await getWorkspaceDb().select().from(schemaConversationTexts)).toMatchObject([{ shadowPersonaSettings: { ...watched, messageCountSinceProcess: 0 } }])
  expect(await getWorkspaceDb().select().from(schemaShadowPersonaQueue)).toEqual([])
  expect(await getWorkspaceDb().select().from(schemaUserPersonas).orderBy(schemaUserPersonas.name)).toMatchObject([{ avatarImageDataUrl: null }, { avatarImageDataUrl: stored }])
  expect(await getWorkspaceDb().select().from(schemaLanguageModelsProviders).orderBy(schemaLanguageModelsProviders.name)).toMatchObject([{ logo: null }, { logo: stored }, { logo: 'IconOpenAI' }])
  // Unlike toMatchObject, toEqual fails on additional keys with a value, so a remaining
  // thumbnailUrl or image address would show.
  expect((await getWorkspaceDb().select().from(schemaAttachments))[0]!.metadata).toEqual({ thumbnailDataUrl: stored, openGraph: { title: 'Page' } })
  expect(await getWorkspaceDb().select().from(schemaSettings).where(inArray(schemaSettings.key, chosenByOthers))).toEqual([])
})

it('gives Home an older state back, and keeps the list of workspaces', async () => {
  const { store, work } = await makeWorkspace('Doomed')
  await store.switchWorkspace(DEFAULT_VORN_WORKSPACE_ID)
  await getWorkspaceDb().insert(schemaConversationTexts).values({ title: 'at home' })
  // This state lists 'Doomed' and does not know 'Since then'. Restoring it plainly would bring
  // back a deleted workspace and lose a living one.
  const older = await readDatabase('default')
  await getWorkspaceDb().delete(schemaConversationTexts)
  await store.deleteWorkspace(work.id)
  await makeWorkspace('Since then')
  await store.switchWorkspace(DEFAULT_VORN_WORKSPACE_ID)
  // Taken after the last change to the list and right before the restore, so that any difference
  // afterwards comes from the restore.
  const before = await fetchAllWorkspaces()
  await Result.orThrow(store.restoreActiveWorkspaceFromRecoveredDb(older))
  expect(await titles()).toEqual(['at home'])
  expect(await fetchAllWorkspaces()).toEqual(before)
})

it('touches nothing when a found database is damaged or too new', async () => {
  const { store, work, dbBytes } = await makeWorkspace('Lab')
  // Rows and folder names are both recorded, since a failed import could leave a trace in either.
  const before = { rows: await fetchAllWorkspaces(), folders: readdirSync(join(folder, 'data/workspaces')) }
  const broken = dbBytes.slice()
  // Works on a copy and spares the first 8192 bytes. The SQLite header lies there, so the file
  // still passes for a database at first sight and the damage sits further in.
  broken.fill(1, 8192)
  mkdirSync(join(folder, 'x'), { recursive: true })
  const path = join(folder, 'x/newer.db')
  writeFileSync(path, dbBytes)
  const db = new DatabaseSync(path)
  // The added migration is dated far beyond the others, which marks the file as coming from a
  // newer program. Leaving the write-ahead log mode puts all content into the one file that is
  // read below.
  db.exec(`INSERT INTO __drizzle_migrations (hash, created_at) VALUES ('later', 9999999999999); PRAGMA journal_mode = DELETE`)
  db.close()
  for (const [bytes, reason] of [
    [new TextEncoder().encode('no database'), 'Failed to import recovered workspace database'],
    [broken, 'damaged'],
    [new Uint8Array(readFileSync(path)), 'newer version'],
  ] as const) {
    // If the import succeeded, the expression in the next line would be false and toContain would
    // fail, so success cannot pass unnoticed.
    const imported = await store.importWorkspaceFromRecoveredDb({ workspace: work, dbBytes: bytes })
    expect(imported.isErr && imported.error.message).toContain(reason)
    expect((await store.restoreActiveWorkspaceFromRecoveredDb(bytes)).isErr).toBe(true)
  }
  expect(await titles()).toEqual(['plans'])
  expect({ rows: await fetchAllWorkspaces(), folders: readdirSync(join(folder, 'data/workspaces')) }).toEqual(before)
  // The folder must exist, or reading it throws, and must be empty: the refused databases leave
  // nothing in it.
  expect(readdirSync(join(folder, 'data/lost-found'))).toEqual([])
})

it('ends a backup that is stopped at once, and leaves nothing of it', async () => {
  const data = join(folder, 'data')
  mkdirSync(join(data, 'workspaces/default/attachments'), { recursive: true })
  // 200 MiB, filled by repeating 1 MiB of random bytes. Random data hardly compress, so the export
  // has enough work to be still running when it is stopped.
  writeFileSync(join(data, 'workspaces/default/attachments/large'), Buffer.alloc(200 << 20, randomBytes(1 << 20)))
  const stopper = new AbortController()
  const exporting = exportAllData({ signal: stopper.signal })
  // Aborting before the archive exists would not show whether a half-written one is removed.
  await vi.waitFor(() => expect(readdirSync(data, { recursive: true }).join()).toContain('archive.zip'))
  const begin = performance.now()
  stopper.abort()
  const exported = await exporting
  expect(exported.isErr && exported.error.name).toBe('AbortError')
  // Only the time after the abort is measured, not the export before it.
  expect(performance.now() - begin).toBeLessThan(2000)
  expect(readdirSync(join(data, 'archives'))).toEqual([])
})
