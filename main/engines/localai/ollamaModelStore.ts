import type { DesktopLogger } from '../../shell/log/desktopLogger.ts'
import { hash, randomUUID } from 'node:crypto'
import { readFile, rename, rm, writeFile } from 'node:fs/promises'
import { join, resolve, sep } from 'node:path'

interface Layer { mediaType: string, digest: string, size: number }

/** Of a model; its further fields stay as they are. */
interface Manifest { config?: Pick<Layer, 'digest' | 'size'>, layers?: Layer[] }

const TEMPLATE_TYPE = 'application/vnd.ollama.image.template'

/** Manifests come from registries, which must not choose what else is read. */
export function blobPath(modelsPath: string, digest: string): string {
  if (!/^sha256:[0-9a-f]{64}$/.test(digest))
    throw new Error(`Invalid digest: ${digest}`)
  return join(modelsPath, 'blobs', digest.replace(':', '-'))
}

/** Only models of Ollama's own library are looked for. */
function manifestPath(modelsPath: string, modelId: string): string {
  const [name = '', tag = 'latest'] = modelId.split(':')
  const library = resolve(modelsPath, 'manifests/registry.ollama.ai/library')
  const path = resolve(library, name, tag)
  if (!path.startsWith(library + sep))
    throw new Error(`Invalid model id: ${modelId}`)
  return path
}

/** Who reads the file meanwhile gets all of the old text or all of the new one. */
async function writeWhole(path: string, text: string): Promise<void> {
  const unfinished = `${path}.${randomUUID()}`
  try {
    await writeFile(unfinished, text)
    await rename(unfinished, path)
  }
  catch (error) {
    await rm(unfinished, { force: true })
    throw error
  }
}

async function writeBlob(modelsPath: string, text: string): Promise<Pick<Layer, 'digest' | 'size'>> {
  const digest = `sha256:${hash('sha256', text)}`
  await writeWhole(blobPath(modelsPath, digest), text)
  return { digest, size: Buffer.byteLength(text) }
}

export async function readChatTemplate(modelsPath: string, modelId: string): Promise<string | null> {
  const { layers }: Manifest = JSON.parse(await readFile(manifestPath(modelsPath, modelId), 'utf8'))
  const digest = layers?.find(({ mediaType }) => mediaType === TEMPLATE_TYPE)?.digest
  return digest ? readFile(blobPath(modelsPath, digest), 'utf8') : null
}

/** Other models may share the earlier files, which therefore stay; the engine deletes those that nobody names. */
export async function writeChatTemplate(modelsPath: string, modelId: string, template: string, log: Pick<DesktopLogger, 'warn'>): Promise<void> {
  const path = manifestPath(modelsPath, modelId)
  const manifest: Manifest = JSON.parse(await readFile(path, 'utf8'))
  const written = await writeBlob(modelsPath, template)
  manifest.layers ??= []
  let layer = manifest.layers.find(({ mediaType }) => mediaType === TEMPLATE_TYPE)
  const earlier = layer?.digest
  if (!layer)
    manifest.layers.push(layer = { mediaType: TEMPLATE_TYPE, ...written })
  Object.assign(layer, written)
  if (manifest.config) {
    try {
      manifest.config = { ...manifest.config, ...await renewConfig(modelsPath, manifest.config.digest, earlier, written.digest) }
    }
    catch (error) {
      log.warn(`Could not update config blob for model ${modelId}:`, error)
    }
  }
  await writeWhole(path, JSON.stringify(manifest, null, 2))
}

/** The model's description lists its layers once more. */
async function renewConfig(modelsPath: string, digest: string, earlier: string | undefined, next: string): Promise<Partial<Layer>> {
  const config = JSON.parse(await readFile(blobPath(modelsPath, digest), 'utf8'))
  const ids: unknown = config.rootfs?.diff_ids
  if (!Array.isArray(ids))
    return {}
  config.rootfs.diff_ids = earlier ? ids.map(id => id === earlier ? next : id) : [...ids, next]
  return writeBlob(modelsPath, JSON.stringify(config))
}
