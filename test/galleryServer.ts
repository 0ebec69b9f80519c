/*
 * Builds the gallery into a temporary folder, serves it on a local port and drives it with one
 * headless page. That page is shared, so opening a part replaces the one shown before.
 */
import type { Page } from 'playwright-core'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build, preview } from 'vite'
import { launchBrowser } from './launchBrowser.ts'

export interface Gallery {
  /** Loads this part of the gallery, in the same page each time. */
  openPage: (part: string) => Promise<Page>
  close: () => Promise<void>
}

/** The kit's gallery as a built page in a headless browser. */
export async function openGallery(): Promise<Gallery> {
  const outDir = await mkdtemp(join(tmpdir(), 'gallery-'))
  const project = { root: join(import.meta.dirname, '../ui'), configFile: join(import.meta.dirname, '../vite.config.ts'), configLoader: 'native', logLevel: 'error' } as const
  // Has to be set before the build, when Vite puts `VITE_` variables into the page's code.
  process.env.VITE_GALLERY = '1'
  await build({ ...project, build: { outDir, emptyOutDir: true } })
  // Port 0 lets the system choose a free one, so the address is read from `resolvedUrls`.
  const server = await preview({ ...project, build: { outDir }, preview: { host: '127.0.0.1', port: 0 } })
  const browser = await launchBrowser()
  const page = await browser.newPage({ viewport: { width: 1280, height: 900 } })

  return {
    async openPage(part) {
      await page.goto(new URL(`/gallery/${part}`, server.resolvedUrls!.local[0]).href)
      await page.waitForSelector('h1')
      return page
    },
    async close() {
      // The browser goes first, so that it holds no connection while the server closes.
      await browser.close()
      await server.close()
      await rm(outDir, { recursive: true, force: true })
    },
  }
}
