import type { DesktopLogger } from '../../shell/log/desktopLogger.ts'
import { link, lstat, mkdir, open, rm, stat, symlink } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { copyWhole } from '../hfcache/copyWhole.ts'
import { partsOfModel } from '../hfcache/modelParts.ts'
import { isModelFile } from './modelsPaths.ts'

type Log = Pick<DesktopLogger, 'warn'>
type Outcome = 'imported' | 'unchanged' | 'completed'

/** Brings a file that the user chose into the models folder, all its parts with it. It stays where it is as long as a link to it can be made. */
export async function importModelFile(filePath: string, { folder, log }: { folder: string, log: Log }): Promise<{ fileName: string, path: string, outcome: Outcome }> {
  if (!isModelFile(filePath))
    throw new Error('Only GGUF and GGML files of models can be imported')
  const parts = partsOfModel(resolve(filePath))
  for (const part of parts) {
    if (!(await stat(part)).isFile())
      throw new Error(`${basename(part)} is not a file`)
    if (/\.gguf$/i.test(part) && !await beginsAsModel(part))
      throw new Error(`${basename(part)} is no GGUF model`)
  }
  await mkdir(folder, { recursive: true })
  const outcomes: Outcome[] = []
  for (const part of parts)
    outcomes.push(await bringFile(part, join(folder, basename(part)), log))
  const fileName = basename(filePath)
  return { fileName, path: join(folder, fileName), outcome: (['completed', 'imported'] as const).find(outcome => outcomes.includes(outcome)) ?? 'unchanged' }
}

async function beginsAsModel(path: string): Promise<boolean> {
  await using file = await open(path)
  const { buffer } = await file.read(Buffer.alloc(4), 0, 4, 0)
  return buffer.toString('latin1') === 'GGUF'
}

/** Never replaces a file; a link that leads nowhere is none. */
async function bringFile(source: string, target: string, log: Log): Promise<Outcome> {
  const [chosen, existing] = await Promise.all([stat(source, { bigint: true }), stat(target, { bigint: true }).catch(() => undefined)])
  if (existing)
    return existing.isFile() && existing.dev === chosen.dev && existing.ino === chosen.ino ? 'unchanged' : 'completed'
  if (await lstat(target).catch(() => undefined))
    await rm(target)
  try {
    await symlink(source, target, 'file')
  }
  catch (error) {
    log.warn('Local GGUF symlink failed, trying hard link:', error)
    await link(source, target).catch(async (error: Error) => {
      log.warn('Local GGUF hard link failed, falling back to copy:', error)
      await copyWhole(source, target)
    })
  }
  return 'imported'
}
