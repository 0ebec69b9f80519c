import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ImportOutcome } from '../hfcache/bringFile.ts'
import { open, stat } from 'node:fs/promises'
import { basename, join, resolve } from 'node:path'
import { bringFile, outcomeOf } from '../hfcache/bringFile.ts'
import { partsOfModel } from '../hfcache/modelParts.ts'
import { findProjector } from './findProjector.ts'
import { isModelFile, isProjector, ownProjectorPath } from './modelsPaths.ts'

type Log = Pick<DesktopLogger, 'warn'>

/** The server's list has no place for some names. The user's own file keeps its name. */
const importedName = (path: string): string => basename(path).replace(/[[\]:\r\n]/g, '_').trim()

/** Brings a file that the user chose into the models folder, all its parts and its projector with it. It stays where it is as long as a link to it can be made. */
export async function importModelFile(
  filePath: string,
  { folder, log }: { folder: string, log: Log },
): Promise<{ fileName: string, path: string, outcome: ImportOutcome }> {
  if (isProjector(filePath))
    throw new Error('It only lets a model see pictures. Put it into the same folder as the model, and import that one')
  if (!isModelFile(filePath))
    throw new Error('Only GGUF and GGML files of models can be imported')
  const parts = partsOfModel(resolve(filePath))
  for (const part of parts) {
    if (!(await stat(part)).isFile())
      throw new Error(`${basename(part)} is not a file`)
    if (/\.gguf$/i.test(part) && !await beginsAsModel(part))
      throw new Error(`${basename(part)} is no GGUF model`)
  }
  const outcomes: ImportOutcome[] = []
  // The first part last: the engine finds the model by it, and would take half of one for whole.
  for (const part of parts.toReversed())
    outcomes.push(await bringFile(part, join(folder, importedName(part)), log))
  const outcome = outcomeOf(outcomes)
  const projector = outcome === 'completed' ? undefined : await findProjector(parts[0]!)
  const isNewProjector = projector !== undefined && await bringFile(projector, ownProjectorPath(join(folder, importedName(parts[0]!))), log) === 'imported'
  const fileName = importedName(filePath)
  return { fileName, path: join(folder, fileName), outcome: isNewProjector ? 'imported' : outcome }
}

async function beginsAsModel(path: string): Promise<boolean> {
  await using file = await open(path)
  const { buffer } = await file.read(Buffer.alloc(4), 0, 4, 0)
  return buffer.toString('latin1') === 'GGUF'
}
