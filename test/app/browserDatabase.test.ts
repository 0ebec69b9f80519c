import type { DatabasePage } from './databasePage/page.ts'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { build, preview } from 'vite'
import { expect, it, onTestFinished } from 'vitest'
import viteConfig from '../../vite.config.ts'

async function openDatabasePage() {
  const outDir = await mkdtemp(join(tmpdir(), 'database-page-'))
  const { worker, preview: { headers } = {} } = viteConfig
  const config = { configFile: false, root: join(import.meta.dirname, 'databasePage'), logLevel: 'error', worker, build: { outDir, target: 'esnext' } } as const
  await build(config)
  const server = await preview({ ...config, preview: { headers, host: '127.0.0.1', port: 0 } })
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] })
  onTestFinished(async () => {
    await browser.close()
    await server.close()
    await rm(outDir, { recursive: true, force: true })
  })
  const page = await browser.newPage()
  await page.goto(server.resolvedUrls!.local[0]!)
  await page.waitForFunction(() => 'getWorkspaceDb' in globalThis)
  return page
}

it('keeps a workspace in the browser\'s private files', async () => {
  const page = await openDatabasePage()

  const written = await page.evaluate(async () => {
    const { switchWorkspaceDatabase, getWorkspaceDb, schemaConversationTexts } = globalThis as unknown as DatabasePage
    await switchWorkspaceDatabase('workspaces/web/vorn.cloud.db')
    const db = getWorkspaceDb()
    await db.insert(schemaConversationTexts).values({ title: 'Greek' })
    await db.transaction(async (tx) => {
      await tx.insert(schemaConversationTexts).values({ title: 'lost' })
      throw new Error('changed my mind')
    }).catch(() => {})
    const [one, all] = await db.batch([db.query.schemaConversationTexts.findFirst(), db.select().from(schemaConversationTexts)])
    return [one?.title, all.length]
  })
  expect(written).toEqual(['Greek', 1])

  await page.reload()
  await page.waitForFunction(() => 'getWorkspaceDb' in globalThis)
  const files = await page.evaluate(async () => {
    const { WorkspaceDatabaseClient, schemaConversationTexts } = globalThis as unknown as DatabasePage
    const client = new WorkspaceDatabaseClient('workspaces/web/vorn.cloud.db')
    const titles = async () => (await client.getDatabase().select().from(schemaConversationTexts)).map(({ title }) => title)
    const reloaded = await titles()
    const copy = await client.getDatabaseFile()
    await client.resetDb()
    const emptied = await titles()
    const isImported = await client.importDb(copy)
    const restored = await titles()
    await client.overwriteDatabaseFile(new Uint8Array(5000).fill(1))
    const damaged = await titles().catch((error: Error) => String(error.cause ?? error))
    await client.importDb(copy)
    const folder = await (await (await navigator.storage.getDirectory()).getDirectoryHandle('workspaces')).getDirectoryHandle('web')
    const names: string[] = []
    for await (const name of folder.keys())
      names.push(name.replace(/\d+$/, ''))
    const header = new TextDecoder().decode((await copy.arrayBuffer()).slice(0, 15))
    return { header, reloaded, emptied, isImported, restored, damaged, repaired: await titles(), names: names.sort(), info: await client.getDatabaseInfo() }
  })
  expect(files).toMatchObject({
    header: 'SQLite format 3',
    reloaded: ['Greek'],
    emptied: [],
    isImported: true,
    restored: ['Greek'],
    damaged: expect.stringContaining('not a database'),
    repaired: ['Greek'],
    names: ['vorn.cloud.db', 'vorn.cloud.db.damaged-'],
    info: { persisted: true, storageType: 'opfs' },
  })
}, 60_000)
