import type { BridgeSettings } from '#shared/bridgeSettings.ts'
import { glob, mkdir, readFile, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { applicationFolder } from './identity.ts'
import { renamePatiently } from './system/files.ts'

const builtPath = join(applicationFolder, 'dist', 'bridge.js')

/** One text that a page can run before anything else. */
export async function makeBridgeScript(settings: BridgeSettings): Promise<string> {
  return `(() => {${await loadBundle()}\nbridge.startBridge(${JSON.stringify(settings)})})()`
}

async function loadBundle(): Promise<string> {
  const built = await changeTime(builtPath)
  if (built < await newestSource())
    await buildBundle()
  return readFile(builtPath, 'utf8')
}

async function newestSource(): Promise<number> {
  const times = [await changeTime(join(applicationFolder, 'package-lock.json'))]
  for await (const file of glob(['bridge/*.ts', 'shared/bridge*.ts', 'shared/channels/*.ts'], { cwd: applicationFolder }))
    times.push(await changeTime(join(applicationFolder, file)))
  return Math.max(...times)
}

async function changeTime(path: string): Promise<number> {
  return (await stat(path).catch(() => undefined))?.mtimeMs ?? 0
}

async function buildBundle() {
  const { rolldown } = await import('rolldown')
  const bundle = await rolldown({
    input: join(applicationFolder, 'bridge', 'bridge.ts'),
    platform: 'browser',
    // The page's policy forbids making code from text, which the packer's usual build tries.
    resolve: { alias: { msgpackr: 'msgpackr/index-no-eval' } },
  })
  const { output: [{ code }] } = await bundle.generate({ format: 'iife', name: 'bridge', minify: true })
  await bundle.close()
  await mkdir(dirname(builtPath), { recursive: true })
  // Two programs that start together must not read half a file.
  const unfinished = `${builtPath}.${process.pid}`
  await writeFile(unfinished, code)
  await renamePatiently(unfinished, builtPath)
}
