import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ImportOutcome } from '../hfcache/bringFile.ts'
import { mkdir, readdir, readFile, stat, writeFile } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { bringFile, outcomeOf } from '../hfcache/bringFile.ts'
import { isAllowedFile } from '../hfcache/selectFiles.ts'

/** The folder holds something else; another engine may know it. */
export class NoMLXModel extends Error {}

/** The cache sorts models by commit. An imported model has none, and gets this name instead. */
const IMPORTED = 'local-import'

async function isConverted(folder: string): Promise<boolean> {
  const text = await readFile(join(folder, 'config.json'), 'utf8').catch(() => undefined)
  if (text === undefined)
    throw new NoMLXModel('No config.json found in the selected directory.')
  try {
    const { quantization } = JSON.parse(text)
    return typeof quantization?.bits === 'number' && typeof quantization.group_size === 'number'
  }
  catch {
    return false
  }
}

/** Brings a folder that the user chose into the cache. Its files stay where they are as long as links to them can be made. */
export async function importMLXModel(
  directoryPath: string,
  { repository, log }: { repository: string, log: Pick<DesktopLogger, 'warn'> },
): Promise<{ path: string, outcome: ImportOutcome }> {
  const folder = resolve(directoryPath)
  if (!await isConverted(folder))
    throw new NoMLXModel('Directory does not appear to contain an MLX-converted model. Please use a model from mlx-community or convert it first.')
  const names = (await readdir(folder)).filter(name => isAllowedFile(name) && !/\.gg(?:uf|ml)$/i.test(name))
  const isFile = await Promise.all(names.map(name => stat(join(folder, name)).then(found => found.isFile(), () => false)))
  const files = names.filter((_, index) => isFile[index])
  if (!files.some(name => name.endsWith('.safetensors')))
    throw new NoMLXModel('No valid model files found in the selected directory')

  const path = join(repository, 'snapshots', IMPORTED)
  await Promise.all([path, join(repository, 'refs')].map(folder => mkdir(folder, { recursive: true })))
  const outcomes: ImportOutcome[] = []
  for (const name of files)
    outcomes.push(await bringFile(join(folder, name), join(path, name), log))
  await writeFile(join(repository, 'refs/main'), IMPORTED)
  return { path, outcome: outcomeOf(outcomes) }
}
