import type { GGUFHeader } from './ggufHeader.ts'
import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { readGGUFHeader } from './ggufHeader.ts'
import { isProjector } from './modelsPaths.ts'

/** The projector beside a model that fits it. With another model's it would not start. */
export async function findProjector(modelPath: string): Promise<string | undefined> {
  const folder = dirname(modelPath)
  const projectors = (await readdir(folder).catch(() => [])).filter(isProjector).map(name => join(folder, name))
  if (projectors.length === 0)
    return undefined
  const width = await readNumber(modelPath, header => `${header['general.architecture']}.embedding_length`)
  for (const projector of projectors) {
    if (width !== undefined && await readNumber(projector, () => 'clip.vision.projection_dim') === width)
      return projector
  }
}

/** Nothing where the header does not tell it. */
async function readNumber(path: string, keyIn: (header: GGUFHeader) => string): Promise<unknown> {
  const header = await readGGUFHeader(path, header => keyIn(header) in header).catch((): GGUFHeader => ({}))
  return header[keyIn(header)]
}
