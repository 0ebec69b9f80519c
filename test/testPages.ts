import type { Page } from 'playwright-core'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'
import { isolationHeaders, pageHeaders } from '#main/shell/pagePolicy.ts'
import { launchBrowser } from '#test/launchBrowser.ts'

interface OpenPage { page: Page, close: () => Promise<void> }

/** A page of `test/app` under the program's own page policy. It is ready when it offers the named function. */
export async function openTestPage(name: string, ready: string): Promise<OpenPage> {
  const outDir = await mkdtemp(join(tmpdir(), `${name}-`))
  const project = { root: join(import.meta.dirname, 'app', name), configFile: join(import.meta.dirname, '../vite.config.ts'), configLoader: 'native', logLevel: 'error' } as const
  await build({ ...project, build: { outDir, emptyOutDir: true } })
  const server = await preview({ ...project, build: { outDir }, preview: { host: '127.0.0.1', port: 0, headers: { ...isolationHeaders, ...pageHeaders('index.html') } } })
  const browser = await launchBrowser()
  const page = await browser.newPage({ viewport: { width: 1000, height: 800 } })
  await page.goto(server.resolvedUrls!.local[0]!)
  await page.waitForFunction(name => name in globalThis, ready)
  return {
    page,
    async close() {
      await browser.close()
      await server.close()
      await rm(outDir, { recursive: true, force: true })
    },
  }
}

/** Shows replies as conversations do. */
export const openRenderingPage = (): Promise<OpenPage> => openTestPage('renderingPage', 'show')

/** Shows a conversation's messages in the list of a split. */
export const openMessagesPage = (): Promise<OpenPage> => openTestPage('messagesPage', 'showMessages')
