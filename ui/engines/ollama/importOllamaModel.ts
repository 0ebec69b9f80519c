/*
 * Turns a model file or a folder into a model on an Ollama server. It lists the files, brings them
 * into the server's store one after another, and then lets the server create the model from a map
 * of file names to digests. Files with a path are hashed by the desktop process, which also links
 * or uploads them; File objects are hashed and uploaded by the page. Failed answers of the desktop
 * process become exceptions through requireDone, and the abort signal is checked between the
 * steps.
 */
import type { SuccessRecord } from '#shared/channels/statusResult.ts'
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import type { ImportTeller, ModelSource } from '../localEngine.ts'
import { GGUF_IMPORT_IPC_CHANNELS as FILES } from '#shared/channels/localAI.ts'
import { ollamaNameOfPath } from '#shared/engines/ollamaName.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { requestStoppably } from '#ui/core/system/stoppableRequest.ts'
import { useLanguageModelsRegistryStore } from '#ui/models/registry/languageModelsRegistryStore.ts'
import { hashFile } from './hashFile.ts'
import { ollamaAddressOf, ollamaServerOf } from './ollamaServer.ts'

const text = (name: string, values = {}) => t(`modelHub.localModels.import.${name}`, values)

interface OllamaImport {
  source: ModelSource
  provider: LanguageModelProvider
  /** The server is this program's own, whose store can link the files. */
  isHere?: boolean
  tell: ImportTeller
  signal: AbortSignal
}

/** The desktop process reads a `path`, the page itself a `file`. */
type ModelFile = { name: string } & ({ path: string } | { file: File })

/** What a model consists of beside its weights. */
const isPartOfModel = ({ name }: { name: string }) => !name.startsWith('.') && (/\.(?:safetensors|json)$/i.test(name) || name === 'tokenizer.model')

async function listFolder(source: ModelSource): Promise<ModelFile[]> {
  if ('path' in source) {
    const listed = requireDone(await requireDesktopApi().sendAndReceive(FILES.LIST_DIRECTORY_FILES, source.path), 'Failed to list directory files')
    return listed.files!.filter(({ isDirectory }) => !isDirectory)
  }
  // Leaves out the files of folders within the folder.
  return source.files.filter(file => file.webkitRelativePath.split('/').length <= 2).map(file => ({ name: file.name, file }))
}

function requireDone<T extends SuccessRecord>(answer: T, failure: string): T {
  if (!answer.success)
    throw new Error(answer.error || failure)
  return answer
}

async function listFiles(source: ModelSource): Promise<ModelFile[]> {
  if (!source.isFolder) {
    if ('files' in source)
      return source.files.map(file => ({ name: file.name, file }))
    // The desktop process may know a projector that belongs to the file. Then two files are
    // imported, and the progress counts files instead of naming the reading and the upload.
    const projector = await requireDesktopApi().sendAndReceive(FILES.FIND_PROJECTOR, source.path)
    return [{ name: source.name, path: source.path }, ...projector ? [projector] : []]
  }
  // Keeps "config.json" and "tokenizer.model", for example, but drops "README.md" and hidden files
  // such as ".cache.json".
  const files = (await listFolder(source)).filter(isPartOfModel)
  // Checked before anything is hashed, so an unsuitable folder fails early. The ending of the
  // weights may be in any case, but "config.json" has to match exactly.
  if (!files.some(({ name }) => /\.safetensors$/i.test(name)) || !files.some(({ name }) => name === 'config.json'))
    throw new Error(text('noSafetensors'))
  return files
}

interface FileTeller { onRead: (percent: number) => void, onUpload: () => void }

/** Brings a file into the server's store and answers the name that it has there. */
async function bringFile(file: ModelFile, { provider, isHere, signal }: OllamaImport, { onRead, onUpload }: FileTeller): Promise<string> {
  if ('file' in file) {
    const digest = await hashFile(file.file, { signal, onProgress: onRead })
    onUpload()
    await ollamaServerOf(provider).upload(file.file, digest, signal)
    return digest
  }
  const desktop = requireDesktopApi()
  // This request takes neither the signal nor a progress callback. A cancel is therefore noticed
  // only when the digest is there, by the check that follows.
  const digest = await desktop.sendAndReceive(FILES.CALCULATE_FILE_DIGEST, file.path)
  signal.throwIfAborted()
  // Linking sends nothing to the server, so no upload is told for it.
  if (!isHere)
    onUpload()
  requireDone(
    isHere
      ? await desktop.sendAndReceive(FILES.CREATE_BLOB_SYMLINK, { sourcePath: file.path, digest })
      : await requestStoppably(FILES.UPLOAD_GGUF_BLOB, { filePath: file.path, digest, ...ollamaAddressOf(provider) }, FILES.STOP_UPLOAD, signal),
    `Failed to upload ${file.name}`,
  )
  return digest
}

/** Makes a model of an Ollama server out of a GGUF file or a folder with safetensors. */
export function importOllamaModel(request: OllamaImport): Promise<Result<{ isNew: boolean, message?: string }>> {
  const { source, provider, signal } = request
  // Adds the cancel flag to all progress of the import, so the calls below need not repeat it.
  const tell: ImportTeller = progress => request.tell({ ...progress, canCancel: true })
  return Result.from(async () => {
    const server = ollamaServerOf(provider)
    const model = ollamaNameOfPath(source.name)
    const files = await listFiles(source)
    const digests: Record<string, string> = {}
    for (const [index, file] of files.entries()) {
      const step = files.length > 1 ? text('fileOf', { current: index + 1, total: files.length }) : text('readingFile')
      signal.throwIfAborted()
      // The second of two files starts at 1 / 2 * 100 = 50 percent. A single file has no
      // percentage until its reading reports one.
      tell({ step, percent: files.length > 1 ? index / files.length * 100 : undefined })
      digests[file.name] = await bringFile(file, request, {
        // Each file gets an equal share, whatever its size: the second of four files, read by
        // half, gives (1 + 0.5) / 4 * 100 = 37.5.
        onRead: percent => tell({ step, percent: (index + percent / 100) / files.length * 100 }),
        // With several files the step keeps saying which file it is, and the percentage stays
        // where the reading left it.
        onUpload: () => files.length === 1 && tell({ step: text('uploadingFile') }),
      })
    }
    tell({ step: text('creating') })
    // Has to come before "create", which may put other content under the same name; afterwards the
    // earlier digest could not be asked for.
    const earlier = await server.findDigest(model)
    // findDigest does not take the signal, so a cancel during it is caught here, before the server
    // changes anything.
    signal.throwIfAborted()
    await server.run('create', { model, files: digests }, { signal })
    const now = await server.findDigest(model)
    await useLanguageModelsRegistryStore().loadLanguageModels(true)
    // The same digest before and after means that nothing new came. A different one tells of an
    // update. If the earlier digest is undefined or null, the model counts as new, without a
    // message.
    return earlier && earlier === now ? { isNew: false } : { isNew: true, ...earlier && { message: text('updated', { file: model }) } }
  })
}
