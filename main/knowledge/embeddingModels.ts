/*
 * Brings embedding models to the disk and hands back one function that settles once the asked-for
 * model has its folder. A model whose folder exists causes no request. Otherwise the bundle is
 * tried, if an address for it is set and there is no models folder yet, and then the public hub.
 * Both ways gather their files in one shared unfinished folder and rename the result into place as
 * the last step. Each fetch begins by emptying that folder, so two must not overlap; the order at
 * the end sees to that.
 */
import type { ThreadLog } from '#main/threads/threadService.ts'
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { mkdir, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { explainHubStatus } from '#main/shell/modelHub.ts'
import { outsideRequest } from '#main/shell/outsideFetch.ts'
import { createDownloads, DOWNLOAD_LIMITS } from '#main/shell/system/downloads.ts'
import { pathExists, renamePatiently } from '#main/shell/system/files.ts'
import { readZip } from '#main/shell/system/zipFiles.ts'
import { addressOf, hasAddress } from '#shared/addresses.ts'
import { createOrder } from '#shared/createOrder.ts'
import { plainName } from './knowledgeFolders.ts'

/** A file of a public model: its hash is that of the content, or, for small ones, of a git object. */
interface HubFile { type: string, path: string, size: number, oid: string, lfs?: { oid: string } }

const NEEDED_FILES = /^(?:config\.json|tokenizer\.json|tokenizer_config\.json|special_tokens_map\.json|vocab\.txt|onnx\/model\.onnx(?:_data)?)$/

export const modelsFolder = (userDataPath: string) => join(userDataPath, 'transformers')

/** A model's id may have an owner before a slash; each part becomes a folder. */
const modelFolder = (userDataPath: string, modelId: string) => join(modelsFolder(userDataPath), ...modelId.split('/').map(plainName))

interface EmbeddingModelsOptions {
  userDataPath: string
  log: ThreadLog
  /**
   * `percent` runs from 0 to 100 within one source. It can fall back when a bundle fails halfway
   * and the hub begins anew.
   */
  report: (modelId: string, percent: number) => void
}

/** Brings the models that make embeddings on the device. A folder that exists is whole: it got its name at the end. */
export function createEmbeddingModels({ userDataPath, log, report }: EmbeddingModelsOptions) {
  const models = modelsFolder(userDataPath)
  const downloadFile = createDownloads({ log })

  // Lies beside the models folder, not in it: the mere existence of `models` keeps the bundle from
  // being tried.
  const arriving = `${models}.arriving`

  async function inUnfinishedFolder(work: (folder: string) => Promise<void>): Promise<void> {
    await rm(arriving, { recursive: true, force: true })
    await mkdir(arriving, { recursive: true })
    try {
      await work(arriving)
    }
    finally {
      // After the hub's files were renamed, this folder is gone and `force` lets that pass. After
      // the bundle, the archive is still in it.
      await rm(arriving, { recursive: true, force: true })
    }
  }

  const fetchBundle = (modelId: string) => inUnfinishedFolder(async (folder) => {
    const archive = join(folder, 'transformers.zip')
    await downloadFile(`${addressOf('assets')}/app/transformers.zip`, archive, { onProgress: percent => report(modelId, percent) })
    await readZip(archive, folder, { isWanted: name => name.startsWith('transformers/') })
    // Becomes the whole models folder, not one model in it, which is why `ensureModel` first looks
    // that none exists.
    await renamePatiently(join(folder, 'transformers'), models)
  })

  async function listHubFiles(modelId: string): Promise<HubFile[]> {
    const { statusCode, body } = await outsideRequest(`${addressOf('modelHub')}/api/models/${modelId}/tree/main?recursive=true`, DOWNLOAD_LIMITS)
    if (statusCode !== 200) {
      await body.dump()
      throw new Error(explainHubStatus(statusCode))
    }
    const files = (await body.json() as HubFile[]).filter(({ type, path }) => type === 'file' && NEEDED_FILES.test(path))
    if (!files.some(({ path }) => path === 'onnx/model.onnx'))
      throw new Error(`The model "${modelId}" does not exist in a form that runs here`)
    return files
  }

  const fetchFromHub = (modelId: string) => inUnfinishedFolder(async (folder) => {
    const files = await listHubFiles(modelId)
    const total = files.reduce((sum, { size }) => sum + size, 0)
    let received = 0
    for (const file of files) {
      const path = join(folder, file.path)
      await downloadFile(`${addressOf('modelHub')}/${modelId}/resolve/main/${file.path}`, path, {
        // Weighs files by size. With files of 100 and 300 bytes, half of the second gives (100 +
        // 150) / 400, so 62.5 percent.
        onProgress: percent => report(modelId, (received + file.size * percent / 100) / total * 100),
      })
      await ensureGenuine(path, file)
      received += file.size
    }
    const destination = modelFolder(userDataPath, modelId)
    // Makes only the parent, such as the owner's folder for `owner/name`; the model's own folder
    // must appear through the rename.
    await mkdir(dirname(destination), { recursive: true })
    await renamePatiently(folder, destination)
  })

  /** The program's own bundle comes first, then the public model of the same name. */
  async function ensureModel(modelId: string): Promise<void> {
    const folder = modelFolder(userDataPath, modelId)
    if (await pathExists(folder))
      return
    try {
      // A bundle that fails is only logged, so the hub still gets its turn. One that came may lack
      // this model, hence the second look at the folder.
      if (hasAddress('assets') && !await pathExists(models))
        await fetchBundle(modelId).catch(error => log.warn('The bundle of models did not come:', error))
      if (!await pathExists(folder))
        await fetchFromHub(modelId)
    }
    catch (error) {
      log.error('Failed to download and extract transformers:', error)
      throw new Error(`Failed to set up transformers cache: ${(error as Error).message || 'Unknown error'}`)
    }
  }

  const inOrder = createOrder()
  /** Fetches one model after the other: two may come with the same bundle. */
  return (modelId: string): Promise<void> => inOrder(() => ensureModel(modelId))
}

async function ensureGenuine(path: string, { path: name, oid, lfs }: HubFile): Promise<void> {
  const hash = createHash(lfs ? 'sha256' : 'sha1')
  // Git hashes a header before the content: a file of 5 bytes begins with `blob 5` and a zero
  // byte. Files with `lfs` are hashed by content alone.
  if (!lfs)
    hash.update(`blob ${(await stat(path)).size}\0`)
  await pipeline(createReadStream(path), hash)
  if (hash.digest('hex') !== (lfs?.oid ?? oid))
    throw new Error(`"${name}" arrived damaged`)
}
