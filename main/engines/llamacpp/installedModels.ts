import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { InstalledLocalModel } from '#shared/engines/llamaCpp.ts'
import { readdir, readlink, stat } from 'node:fs/promises'
import { basename, dirname, join, resolve } from 'node:path'
import { pathExists } from '#main/shell/system/files.ts'
import { partsOfModel } from '../hfcache/modelParts.ts'
import { parameterSizeOf } from '../hfcache/parameterSize.ts'
import { cachedRepositoryOf, isModelFile, isProjector, ownProjectorPath, templatePath } from './modelsPaths.ts'

export interface ModelFile {
  /** Its path within the models folder, with "/" on every system. */
  id: string
  path: string
  /** In bytes, with all its parts. */
  size: number
  modifiedAt: Date
  mmprojPath?: string
  /** The user's own template for chats. */
  chatTemplatePath?: string
  /** Changes with the content of these files. */
  version: string
}

/** A model in several parts is listed by its first one alone. */
const isLaterPart = (name: string) => /-(?!00001)\d{5}-of-/.test(name)

interface FoundModels {
  /** The newest first. */
  models: ModelFile[]
  /** The ids of imported ones that cannot be reached at the moment. */
  awayIds: string[]
}

/** All models below a folder. Folders behind links are somebody else's. */
export async function findModelFiles(modelsFolder: string, log: Pick<DesktopLogger, 'warn'>): Promise<FoundModels> {
  const models: ModelFile[] = []
  const awayIds: string[] = []

  async function walk(folder: string, idStart: string): Promise<void> {
    const entries = await readdir(folder, { withFileTypes: true }).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT')
        log.warn(`The models in ${folder} cannot be listed:`, error)
      return []
    })
    const projector = entries.find(({ name }) => isProjector(name))
    for (const entry of entries) {
      const { name } = entry
      const path = join(folder, name)
      if (entry.isDirectory()) {
        await walk(path, `${idStart}${name}/`)
        continue
      }
      if (!isModelFile(name) || isLaterPart(name))
        continue
      const [file, template, ownProjector] = await Promise.all(
        [path, templatePath(path), ownProjectorPath(path)].map(path => stat(path).catch(() => undefined)),
      )
      if (!file && await isAway(path))
        awayIds.push(idStart + name)
      if (!file?.isFile())
        continue
      models.push({
        id: idStart + name,
        path,
        size: await sizeOf(path),
        modifiedAt: file.mtime,
        ...(ownProjector || projector) && { mmprojPath: ownProjector ? ownProjectorPath(path) : join(folder, projector!.name) },
        ...template && { chatTemplatePath: templatePath(path) },
        version: [file.size, file.mtimeMs, template?.mtimeMs].join(' '),
      })
    }
  }

  await walk(modelsFolder, '')
  return { models: models.sort((one, other) => other.modifiedAt.getTime() - one.modifiedAt.getTime()), awayIds }
}

async function sizeOf(path: string): Promise<number> {
  const sizes = await Promise.all(partsOfModel(path).map(part => stat(part).then(({ size }) => size, () => 0)))
  return sizes.reduce((sum, size) => sum + size, 0)
}

/** Whether a link leads to a folder that is not there, such as on a disk that was taken out. Where only the file is missing, it was deleted. */
async function isAway(path: string): Promise<boolean> {
  const target = await readlink(path).catch(() => undefined)
  return target !== undefined && !await pathExists(dirname(resolve(dirname(path), target)))
}

export function describeInstalledModel({ id, path, size, modifiedAt, mmprojPath }: ModelFile, isEmbedding: boolean): InstalledLocalModel {
  const name = basename(path)
  const repository = cachedRepositoryOf(path)
  // The names of a cache's folders say nothing about the model.
  const telling = repository ? `${repository.repoId}/${id.split('/snapshots/')[1]!.split('/').slice(1).join('/')}` : id
  return {
    id,
    name: id,
    path,
    ...isEmbedding && { isEmbedding },
    ...mmprojPath !== undefined && { hasMmproj: true, mmprojPath },
    metadata: {
      label: repository ? `${name} (${repository.repoId})` : name,
      details: {
        fileSize: size,
        modifiedAt: modifiedAt.toISOString(),
        parameterSize: parameterSizeOf(telling),
        quantizationLevel: /[._-](Q\d+(?:_[a-z\d]+)*|F\d+)\.gg(?:uf|ml)$/i.exec(name)?.[1]!.toUpperCase(),
        fileCount: 1,
        format: /\.gguf$/i.test(name) ? 'gguf' : 'ggml',
      },
    },
  }
}
