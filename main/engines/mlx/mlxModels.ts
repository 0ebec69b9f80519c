/*
 * Finds the cache folder that belongs to a models path and reads from it which models are complete
 * enough to run. The listing works out the cache, reads each entry on its own and drops those that
 * are no model or lack files. Ids and folder names are translated in both directions, and the two
 * translations have to agree, or a stored model could not be found by its id.
 */
import type { InstalledLocalModel } from '#shared/engines/llamaCpp.ts'
import { readdir, readFile, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join, resolve } from 'node:path'
import { partsOfModel } from '../hfcache/modelParts.ts'
import { parameterSizeOf } from '../hfcache/parameterSize.ts'
import { filesOf } from '../hfcache/removeEntries.ts'

/** The cache for a models folder. Users may also name a cache that other programs have filled, whatever it is called. */
export async function findHubFolder(modelsPath: string): Promise<string> {
  const folder = resolve(modelsPath)
  // "/data/hub" is taken as it is. "/data" becomes "/data/hub", unless it holds entries like
  // "models--org--name" and no "hub"; then "/data" is the cache itself. A folder that cannot be
  // read counts as empty and also gets "hub" added.
  if (basename(folder) === 'hub')
    return folder
  const names: string[] = await readdir(folder).catch(() => [])
  return !names.includes('hub') && names.some(name => name.startsWith('models--')) ? folder : join(folder, 'hub')
}

/** The cache that other programs of the user share. */
export function userHubFolder({ HF_HUB_CACHE, HF_HOME }: NodeJS.ProcessEnv = process.env, home = homedir()): string {
  // An empty variable counts as one that is not set.
  return HF_HUB_CACHE || join(HF_HOME || join(home, '.cache/huggingface'), 'hub')
}

export function repositoryFolder(hubFolder: string, modelId: string): string {
  // Exactly one slash is allowed, so the result is a single folder name: "org/my-model" becomes
  // "models--org--my-model". Two hyphens in a row are refused because they separate the parts of
  // that name, and reading it back would give too many.
  if (!/^[\w.-]+\/[\w.-]+$/.test(modelId) || modelId.includes('--'))
    throw new Error(`Invalid model id: ${modelId}`)
  return join(hubFolder, `models--${modelId.replace('/', '--')}`)
}

/** All models of a cache that the engine can run, the newest first. Unfinished downloads are left out. */
export async function findMLXModels(modelsPath: string): Promise<InstalledLocalModel[]> {
  const hubFolder = await findHubFolder(modelsPath)
  const names = await readdir(hubFolder).catch(() => [])
  const found = await Promise.all(names.map(name => readModel(join(hubFolder, name))))
  // These times are all written in the same ISO form, so comparing them as text also orders them
  // by time.
  return found.filter(model => model !== undefined).sort((one, other) => other.metadata.details.modifiedAt.localeCompare(one.metadata.details.modifiedAt))
}

async function readModel(repository: string): Promise<InstalledLocalModel | undefined> {
  const [kind, owner, name, ...rest] = basename(repository).split('--')
  // The name of the commit is written down once all of its files are there.
  const commit = await readFile(join(repository, 'refs/main'), 'utf8').catch(() => '')
  // A blob that ends in ".incomplete" belongs to a download that was broken off or still runs,
  // also when an older commit is written down.
  const blobs = await readdir(join(repository, 'blobs')).catch(() => [])
  if (kind !== 'models' || !owner || !name || rest.length > 0 || !commit.trim() || blobs.some(blob => blob.endsWith('.incomplete')))
    return undefined

  const path = join(repository, 'snapshots', basename(commit.trim()))
  // The size is that of the file behind a link. A link that leads nowhere gets no size and drops
  // out on the next line, while an empty file with size 0 stays.
  const listed = await Promise.all((await filesOf(path)).map(async file => ({ file, size: await stat(file).then(({ size }) => size, () => undefined) })))
  const files = new Map(listed.filter(({ size }) => size !== undefined).map(({ file, size }) => [file, size!]))
  const weights = [...files.keys()].filter(file => file.endsWith('.safetensors'))
  const snapshot = await stat(path).catch(() => undefined)
  // One weight file is not enough: every part that belongs to it must be there too, or the model
  // is left out.
  if (!snapshot || weights.length === 0 || !weights.flatMap(partsOfModel).every(part => files.has(part)))
    return undefined

  const id = `${owner}/${name}`
  return {
    id,
    name: id,
    path,
    metadata: {
      label: name,
      details: {
        fileSize: [...files.values()].reduce((sum, size) => sum + size, 0),
        modifiedAt: snapshot.mtime.toISOString(),
        parameterSize: parameterSizeOf(name),
        quantizationLevel: quantizationOf(name),
        fileCount: files.size,
      },
    },
  }
}

/**
 * "Model-4bit" and "Model-4-bit" both give "4-bit". A bit count wins over "fp16", and a name with
 * neither gives undefined.
 */
function quantizationOf(name: string): string | undefined {
  const [, bits] = /([48])-?bit/i.exec(name) ?? []
  return bits ? `${bits}-bit` : /fp16/i.test(name) ? 'FP16' : undefined
}
