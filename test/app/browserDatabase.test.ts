/*
 * Tests how workspaces are stored when the browser itself keeps the files. openDatabasePage builds
 * a small page with Vite and serves it, and that page offers the program's database and file
 * functions as globals. Each test does its work inside page.evaluate, where these functions live,
 * and hands back plain values to compare. Reloads are part of the tests: they show what has really
 * been stored, and what the program puts right when it starts again.
 */
import type { DatabasePage } from './databasePage/page.ts'
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { zipSync } from 'fflate'
import { build, preview } from 'vite'
import { expect, it, onTestFinished } from 'vitest'
import { textsWithFiles } from '../../scripts/textsWithFiles.ts'
import viteConfig from '../../vite.config.ts'
import { launchBrowser } from '../launchBrowser.ts'

/**
 * Builds into a temporary folder of its own, so that tests do not meet in one. The server is
 * closed before the folder is deleted, and also when the test fails.
 */
async function openDatabasePage() {
  const outDir = await mkdtemp(join(tmpdir(), 'database-page-'))
  // Takes the worker settings and the response headers from the program's own configuration, so
  // the page runs under the same conditions. The rest of that configuration is left out.
  const { worker, preview: { headers } = {} } = viteConfig
  const plugins = [textsWithFiles(join(import.meta.dirname, '../../locales/en-US'))]
  const config = { configFile: false, root: join(import.meta.dirname, 'databasePage'), logLevel: 'error', worker, plugins, build: { outDir, target: 'esnext' } } as const
  await build(config)
  const server = await preview({ ...config, preview: { headers, host: '127.0.0.1', port: 0 } })
  const browser = await launchBrowser()
  onTestFinished(async () => {
    await browser.close()
    await server.close()
    await rm(outDir, { recursive: true, force: true })
  })
  const page = await browser.newPage()
  await page.goto(server.resolvedUrls!.local[0]!)
  // The page's script sets the globals, which may be later than the load event, so each load is
  // followed by this wait.
  await page.waitForFunction(() => 'getWorkspaceDb' in globalThis)
  return page
}

it('keeps a workspace in the browser\'s private files', async () => {
  const page = await openDatabasePage()

  const written = await page.evaluate(async () => {
    const { switchWorkspaceDatabase, getWorkspaceDb, schemaConversationTexts, searchConversationTexts } = globalThis as unknown as DatabasePage
    await switchWorkspaceDatabase('workspaces/web/vorn.cloud.db')
    const db = getWorkspaceDb()
    await db.insert(schemaConversationTexts).values({ title: 'Greek' })
    // An error thrown inside a transaction has to undo its insert. The catch only keeps the error
    // from ending the test, and the count of 1 below shows that 'lost' is gone.
    await db.transaction(async (tx) => {
      await tx.insert(schemaConversationTexts).values({ title: 'lost' })
      throw new Error('changed my mind')
    }).catch(() => {})
    const [one, all] = await db.batch([db.query.schemaConversationTexts.findFirst(), db.select().from(schemaConversationTexts)])
    // The title is 'Greek', so the search has to overlook both the accent and the capital letter.
    return [one?.title, all.length, (await searchConversationTexts('gréek', 5)).unwrap().length]
  })
  expect(written).toEqual(['Greek', 1, 1])

  const limits = await page.context().newCDPSession(page)
  const { origin } = new URL(page.url())
  // Leaves the origin a single byte, so the next write must fail for want of space.
  await limits.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1 })
  const refused = await page.evaluate(async () => {
    const { getWorkspaceDb, schemaConversationTexts } = globalThis as unknown as DatabasePage
    // A write that succeeds gives an empty text, which then fails the expectation. The database
    // wrapper may hide the real error in its cause, so that is read first.
    return getWorkspaceDb().insert(schemaConversationTexts).values({ title: 'too much' }).then(() => '', (error: Error) => String(error.cause ?? error))
  })
  expect(refused).toContain('The browser\'s storage is full')
  // Without a size, the browser goes back to its normal limit.
  await limits.send('Storage.overrideQuotaForOrigin', { origin })

  await page.reload()
  await page.waitForFunction(() => 'getWorkspaceDb' in globalThis)
  const files = await page.evaluate(async () => {
    const { WorkspaceDatabaseClient, schemaConversationTexts } = globalThis as unknown as DatabasePage
    const client = new WorkspaceDatabaseClient('workspaces/web/vorn.cloud.db')
    const titles = async () => (await client.getDatabase().select().from(schemaConversationTexts)).map(({ title }) => title)
    const reloaded = await titles()
    // Taken while the file is whole. It is used twice below: after the deletion and after the
    // damage.
    const copy = await client.getDatabaseFile()
    await client.deleteDatabaseFile()
    // The deleted file comes back without tables. The migration creates them, so that the next
    // query gives an empty list and not an error.
    await client.runMigration()
    const emptied = await titles()
    await client.overwriteDatabaseFile(copy)
    const restored = await titles()
    // 5000 bytes of the value 1 lack the header of a SQLite file, so the next query must fail.
    await client.overwriteDatabaseFile(new Uint8Array(5000).fill(1))
    const damaged = await titles().catch((error: Error) => String(error.cause ?? error))
    await client.overwriteDatabaseFile(copy)
    const folder = await (await (await navigator.storage.getDirectory()).getDirectoryHandle('workspaces')).getDirectoryHandle('web')
    const names: string[] = []
    // The damaged file is expected to be kept beside the good one, with digits at the end of its
    // name that differ from run to run. They are cut off, so 'vorn.cloud.db.damaged-17' would
    // become 'vorn.cloud.db.damaged-'.
    for await (const name of folder.keys())
      names.push(name.replace(/\d+$/, ''))
    // A SQLite file begins with 'SQLite format 3' and a zero byte. The first 15 bytes are the text
    // without the zero.
    const header = new TextDecoder().decode((await copy.arrayBuffer()).slice(0, 15))
    return { header, reloaded, emptied, restored, damaged, repaired: await titles(), names: names.sort(), info: await client.getDatabaseInfo() }
  })
  expect(files).toMatchObject({
    header: 'SQLite format 3',
    reloaded: ['Greek'],
    emptied: [],
    restored: ['Greek'],
    damaged: expect.stringContaining('not a database'),
    repaired: ['Greek'],
    names: ['vorn.cloud.db', 'vorn.cloud.db.damaged-'],
    info: { persisted: true, storageType: 'opfs' },
  })
}, 60_000)

it('renames and deletes a workspace with its files, and packs them', async () => {
  const page = await openDatabasePage()
  // The download starts inside the next evaluate, so the wait for it must begin before.
  const download = page.waitForEvent('download')

  const renamed = await page.evaluate(async () => {
    const ui = globalThis as unknown as DatabasePage
    const store = ui.useWorkspacesStore()
    await store.ensureLoaded()
    const work = (await store.createWorkspaceAndSwitch({ name: 'Work' })).unwrap()
    await ui.getWorkspaceDb().insert(ui.schemaConversationTexts).values({ title: 'Greek' })
    await ui.writeWorkspaceFile('workspaces/work/attachments/a.txt', 'alpha')
    await ui.copyWorkspaceFile('workspaces/work/attachments/a.txt', 'export/attachments/a.txt')
    await ui.zipFolderForDownload('export', 'export.zip')
    // The new name also changes the slug and with it the folder. The database has to stay usable
    // and the attachment has to move along.
    const lab = (await store.updateWorkspace(work.id, { name: 'Lab' })).unwrap()
    const titles = (await ui.getWorkspaceDb().select().from(ui.schemaConversationTexts)).map(({ title }) => title)
    // The values are worked out from top to bottom, so the order of the properties matters:
    // folders is read before the workspace is deleted, and left after it.
    return {
      titles,
      slug: lab.slug,
      text: await ui.readWorkspaceTextFile('workspaces/lab/attachments/a.txt'),
      old: await ui.getWorkspaceFile('workspaces/work/attachments/a.txt'),
      missing: await ui.deleteWorkspaceFile('workspaces/lab/none.txt').catch((error: Error) => error.name),
      folders: (await ui.listOpfsDirectory('workspaces')).map(({ name }) => name),
      deleted: (await store.deleteWorkspace(work.id))?.isOk,
      left: (await ui.listOpfsDirectory('workspaces')).map(({ name }) => name),
    }
  })
  expect(renamed).toEqual({ titles: ['Greek'], slug: 'lab', text: 'alpha', old: undefined, missing: 'NotFoundError', folders: ['default', 'lab'], deleted: true, left: ['default'] })

  const archive = await readFile(await (await download).path())
  // The second name would lead out of the target folder. The harmless file comes first, so the
  // empty folder below shows that the whole archive is refused and not just the one entry.
  const hostile = zipSync({ 'good.txt': new Uint8Array(1), '../outside.txt': new Uint8Array(1) })
  // Arguments are copied into the page as plain values, so both archives travel as lists of
  // numbers and become blobs there.
  const unpacked = await page.evaluate(async ([archive, hostile]) => {
    const ui = globalThis as unknown as DatabasePage
    const blob = (bytes: number[]) => new Blob([new Uint8Array(bytes)])
    await ui.unzipToOpfsDirectory(blob(archive!), '_imported_1')
    const refusal = await ui.unzipToOpfsDirectory(blob(hostile!), '_imported_2').catch((error: Error) => error.message)
    return { text: await ui.readWorkspaceTextFile('_imported_1/export/attachments/a.txt'), refusal, hostile: await ui.listOpfsDirectory('_imported_2') }
  }, [[...archive], [...hostile]])
  expect(unpacked).toEqual({ text: 'alpha', refusal: 'Invalid storage path', hostile: [] })
}, 60_000)

it('restores a backup as a whole or not at all, and packs nothing that was deleted', async () => {
  const page = await openDatabasePage()
  const outcome = await page.evaluate(async () => {
    const ui = globalThis as unknown as DatabasePage
    await ui.useWorkspacesStore().ensureLoaded()
    const db = ui.getWorkspaceDb()
    const write = (title: string) => db.insert(ui.schemaConversationTexts).values({ title })
    // SQLite may leave the text of a deleted row in the free space of its file. The packed file is
    // therefore searched as raw text later, where a query would show nothing.
    await write('deleted secret')
    await db.delete(ui.schemaConversationTexts)
    await write('Old')
    // An archive from elsewhere may hold a harmful view, which must not be restored.
    await db.run('CREATE VIEW trap AS SELECT 1')
    await ui.writeWorkspaceFile('workspaces/default/attachments/a', 'old')
    const archive = await ui.packBrowserWorkspaces({})
    await ui.unzipToOpfsDirectory(archive, 'look')
    const packed = await ui.readWorkspaceTextFile('look/default/vorn.cloud.db')
    // Created after the first archive was packed. That archive does not know this workspace, so
    // opening it must report 'Later' as missing.
    await ui.useWorkspacesStore().createWorkspaceOnly({ name: 'Later' }).then(created => created.unwrap())
    // Each kind of archive is offered to the wrong place: one with a single workspace as a backup
    // of everything, and on the next line a full backup as a single workspace. Both must be
    // refused.
    const single = await ui.openBackup(await ui.packBrowserWorkspaces({ slugs: ['later'] }))
    const all = await ui.useWorkspacesStore().importZippedWorkspaceFile(await ui.packBrowserWorkspaces({}))
    // One bit within a packed file: its text would be another one.
    const bytes = new Uint8Array(await archive.arrayBuffer())
    const name = 'default/attachments/a'
    // In a ZIP file the packed content comes after the name in the entry's header. The search
    // finds the first place of the name, and the added 1 goes one byte further.
    const place = new TextDecoder('latin1').decode(bytes).indexOf(name) + name.length + 1
    // The exclusive or with 1 flips the lowest bit, so 108 would become 109. The method with()
    // returns a changed copy, so the archive itself stays whole for the restores below.
    const damaged = await ui.openBackup(new Blob([bytes.with(place, bytes[place]! ^ 1)]))
    // This row and the next file are newer than the archive. They must survive a restore that
    // fails and be gone after one that succeeds.
    await write('New')
    await ui.writeWorkspaceFile('workspaces/default/attachments/b', 'new')

    // Stops a restore midway, when the old files are away and only some of the new ones have come.
    const files = FileSystemFileHandle.prototype as unknown as { move: (...args: unknown[]) => Promise<void> }
    const { move } = files
    // Replaces the browser's move for files, so that the call with the number last does something
    // else. Calls before and after it reach the real move, which leaves a failed restore able to
    // put the old files back. Each use starts a new count and builds on the original move, not on
    // the replacement before it.
    const stopAt = (last: number, stop: () => Promise<void>) => {
      let count = 0
      files.move = function (...args) { return ++count === last ? stop() : move.apply(this, args) }
    }
    stopAt(8, async () => { throw new Error('in use') })
    const backup = (await ui.openBackup(archive)).unwrap()
    const failed = await backup.restore({ keepsLocations: false })
    const titles = (await db.select().from(ui.schemaConversationTexts)).map(({ title }) => title)
    const names = (await ui.listOpfsDirectory('workspaces/default/attachments')).map(({ name }) => name)
    // Here the eighth move never ends, as if the page had been closed at that moment. The outer
    // promise resolves when this move is reached, because the restore itself will not finish and
    // cannot be awaited.
    await new Promise<void>((resolve) => {
      stopAt(8, () => {
        resolve()
        return new Promise(() => {})
      })
      void backup.restore({ keepsLocations: false })
    })
    const refusals = [single, all, damaged].map(refused => refused.isErr && refused.error.message)
    return { missing: backup.missing, refusals, hasDeleted: packed.includes('deleted secret'), hasOld: packed.includes('Old'), reason: failed.isErr && failed.error.message, titles, names }
  })
  expect(outcome).toEqual({ missing: ['Later'], refusals: [expect.stringContaining('no backup of all data'), expect.stringContaining('no single workspace'), 'The archive is damaged or no ZIP file'], hasDeleted: false, hasOld: true, reason: 'in use', titles: ['Old', 'New'], names: ['a', 'b'] })

  // Ends the hanging restore and brings back the browser's own move. The next start has to
  // complete what was begun: the new row, the file b and the workspace 'Later' must be gone, and
  // no helper folder or JSON file may be left at the top level.
  await page.reload()
  await page.waitForFunction(() => 'getWorkspaceDb' in globalThis)
  const restored = await page.evaluate(async () => {
    const ui = globalThis as unknown as DatabasePage
    await ui.useWorkspacesStore().ensureLoaded()
    return {
      titles: (await ui.getWorkspaceDb().select().from(ui.schemaConversationTexts)).map(({ title }) => title),
      names: (await ui.listOpfsDirectory('workspaces/default/attachments')).map(({ name }) => name),
      workspaces: (await ui.listOpfsDirectory('workspaces')).map(({ name }) => name),
      views: await ui.getWorkspaceDb().values(`SELECT name FROM sqlite_schema WHERE type = 'view'`),
      left: (await ui.listOpfsDirectory('/')).map(({ name }) => name).filter(name => /^_|json$/.test(name)),
    }
  })
  expect(restored).toEqual({ titles: ['Old'], names: ['a'], workspaces: ['default'], views: [], left: [] })
}, 120_000)
