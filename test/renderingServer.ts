/*
 * Builds the rendering page into a temporary folder, serves it locally and returns it opened in a
 * browser. The caller has to call `close`, which ends browser and server before removing the
 * folder they use.
 */
import type { Page } from 'playwright-core'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from 'playwright-core'
import { build, preview } from 'vite'
import { pageHeaders } from '#main/shell/pagePolicy.ts'

/** A page that shows replies as conversations do, under the program's own page policy. */
export async function openRenderingPage(): Promise<{ page: Page, close: () => Promise<void> }> {
  const outDir = await mkdtemp(join(tmpdir(), 'rendering-page-'))
  const project = { root: join(import.meta.dirname, 'app/renderingPage'), configFile: join(import.meta.dirname, '../vite.config.ts'), configLoader: 'native', logLevel: 'error' } as const
  await build({ ...project, build: { outDir, emptyOutDir: true } })
  // The policy travels in the response headers, so the preview server must send them for it to
  // hold in the tests.
  const server = await preview({ ...project, build: { outDir }, preview: { host: '127.0.0.1', port: 0, headers: pageHeaders } })
  const browser = await chromium.launch({ executablePath: '/usr/bin/chromium', args: ['--no-sandbox'] })
  const page = await browser.newPage({ viewport: { width: 1000, height: 800 } })
  await page.goto(server.resolvedUrls!.local[0]!)
  // The page is loaded before its script has necessarily set `show`, which callers may need at
  // once.
  await page.waitForFunction(() => 'show' in globalThis)
  return {
    page,
    async close() {
      await browser.close()
      await server.close()
      await rm(outDir, { recursive: true, force: true })
    },
  }
}
