import { randomUUID } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isMainThread } from 'node:worker_threads'
import { renamePatiently } from '../main/shell/system/files.ts'

const root = join(import.meta.dirname, '..')

/** Writes `dist/bridge.js`, the script that puts `desktopApi` into the page. Importing this file is enough. */
async function buildBridge(): Promise<void> {
  const { rolldown } = await import('rolldown')
  const bundle = await rolldown({
    input: join(root, 'bridge', 'bridge.ts'),
    platform: 'browser',
    // The page's policy forbids making code from text, which the packer's usual build tries.
    resolve: { alias: { msgpackr: 'msgpackr/index-no-eval' } },
  })
  const { output: [{ code }] } = await bundle.generate({ format: 'iife', name: 'bridge', minify: true })
  await bundle.close()
  const builtPath = join(root, 'dist', 'bridge.js')
  await mkdir(join(root, 'dist'), { recursive: true })
  // A program may read the script meanwhile, and Vitest, which loads its configuration several times, builds it twice at once.
  const unfinished = `${builtPath}.${randomUUID()}`
  await writeFile(unfinished, code)
  await renamePatiently(unfinished, builtPath)
}

// Node repeats `--import` in each of the program's threads: when several build at once, one may break.
if (isMainThread)
  await buildBridge()
