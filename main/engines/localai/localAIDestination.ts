/*
 * Brings a GGUF model to an Ollama server in one of two ways. Either the files are downloaded into
 * a folder of this program, and `activate` hashes them, hands them to the server as blobs and has
 * a model created from their digests, or `pull` lets the server download the model itself. A
 * server is looked for before the destination is returned and again in both methods. The requests
 * share `receivers`, which tells whether a downloaded file may be deleted after a server has
 * finished with it.
 */
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { HFCacheDownloader } from '../hfcache/hfCacheDownloader.ts'
import type { DestinationOf, DestinationRequest } from '../modelhub/modelHubJobs.ts'
import type { LocalAISettings } from './localAISettings.ts'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { ollamaNameOf } from '#shared/engines/ollamaName.ts'
import { createPullCount } from '#shared/engines/pullCount.ts'
import { untilAborted } from '#shared/untilAborted.ts'
import { partsOfModel } from '../hfcache/modelParts.ts'
import { isModelFile, isProjector } from '../llamacpp/modelsPaths.ts'
import { removeModelFiles } from '../llamacpp/modelsRemoval.ts'
import { incomingFolder } from './incomingModels.ts'
import { digestOfFile, placeBlob } from './ollamaBlobs.ts'
import { ollamaServer } from './ollamaServer.ts'

interface DestinationOptions {
  settings: Pick<LocalAISettings, 'read' | 'defaultModelsPath'>
  /** Nothing while the engine does not run. */
  localAddress: () => string | undefined
  ensureRunning: (onProgress: (percent: number) => void) => Promise<string>
  downloader: Pick<HFCacheDownloader, 'changeRepository'>
  log: DesktopLogger
}

/** Models of the hub's downloads for Local AI, and for Ollama servers elsewhere. */
export function createLocalAIDestination({ settings, localAddress, ensureRunning, downloader, log }: DestinationOptions): DestinationOf {
  /** Looked up again after the download: in those hours the engine may stop or move to another port. */
  async function findServer({ targetOllama, setUpEngine, signal, tell }: DestinationRequest) {
    // An address given with the request wins, so the local engine is neither looked up nor started
    // for it.
    if (targetOllama)
      return ollamaServer(targetOllama)
    const address = localAddress()
    if (address)
      return ollamaServer({ baseURL: address })
    if (!setUpEngine)
      throw new Error('Ollama is not running. Please start it and try again.')
    tell({ phase: 'startingService', cancellable: true })
    // `ensureRunning` gets no signal, so an abort ends only the waiting here. Percentages that
    // still arrive afterwards are dropped by the `signal.aborted ||` test.
    return ollamaServer({
      baseURL: await untilAborted(
        ensureRunning(percent => signal.aborted || tell({ phase: 'settingUpService', overallPercent: Math.round(percent), cancellable: true })),
        signal,
      ),
    })
  }

  // Only the base name of a given projector counts, because the file is expected beside the model:
  // `sub/p.gguf` becomes `p.gguf` in the model's folder. Without one, a projector with `f16` in
  // its name is preferred, then the first found. Undefined means that the model goes without.
  async function findProjector(modelPath: string, projector: string | undefined): Promise<string | undefined> {
    const found = (await readdir(dirname(modelPath))).filter(isProjector)
    const name = projector ? basename(projector) : found.find(name => /f16/i.test(name)) ?? found[0]
    return name && join(dirname(modelPath), name)
  }

  /** Finds the model's file when the reference names none. */
  async function findModel(snapshotFolder: string): Promise<string> {
    // The path found is relative to the snapshot folder and may contain subfolders, so the caller
    // has to join the two.
    const file = (await readdir(snapshotFolder, { recursive: true })).find(isModelFile)
    if (!file)
      throw new Error('Downloaded GGUF file not found.')
    return file
  }

  /** The servers that a file is for. After a failure the next try uses the same file, until the user closes the job. */
  const receivers = new Map<string, Set<string>>()

  /** Deletes the file once no other server needs it. */
  async function letGo(modelPath: string, receiver: string, repoId: string): Promise<void> {
    const others = receivers.get(modelPath)
    others?.delete(receiver)
    if (others?.size)
      return
    receivers.delete(modelPath)
    // A failed deletion is only logged, since the model may already be in use by then and the job
    // should not fail for a leftover file.
    await downloader.changeRepository(repoId, () => removeModelFiles(modelPath, { modelsFolder: incomingFolder(settings) }))
      .catch(error => log.warn(`${modelPath} stays until its repository is downloaded again:`, error))
  }

  return async (request) => {
    const { modelUrl, projector, targetOllama, signal, tell } = request
    const { repoId, specificFile } = parseModelRef(modelUrl)
    if (partsOfModel(specificFile ?? '').length > 1)
      throw new Error('Ollama takes no models that come in several files.')
    // The result is not kept. The call makes a request without a reachable server fail before
    // hours of downloading, or sets up the engine first.
    await findServer(request)

    return {
      format: 'gguf',
      cacheFolder: () => incomingFolder(settings),

      async activate(snapshotFolder) {
        const model = join(snapshotFolder, specificFile ?? await findModel(snapshotFolder))
        // The local engine has a fixed key because its port can change between two tries, which
        // would make it look like another receiver.
        const receiver = targetOllama?.baseURL ?? 'localai'
        // Registered before the first wait on a server: if A and B both use the file and A
        // finishes first, `letGo` still finds B and keeps it.
        receivers.set(model, (receivers.get(model) ?? new Set()).add(receiver))
        const done = () => letGo(model, receiver, repoId)
        try {
          const server = await findServer(request)
          const files: Record<string, string> = {}
          for (const path of [model, await findProjector(model, projector)].filter(path => path !== undefined)) {
            const name = basename(path)
            tell({ phase: 'verifying', overallPercent: 90, currentFile: name, cancellable: true })
            const digest = files[name] = await digestOfFile(path, { log, signal })
            tell({ phase: 'importing', overallPercent: 94, cancellable: true })
            // The local engine gets a hard link or a copy, so its blob survives when `done`
            // deletes the download. The blobs must be in place before `create`, which names them
            // only by digest.
            await (targetOllama ? server.upload(path, digest, signal) : placeBlob(path, { modelsPath: settings.read().modelsPath, digest, isOurs: true, log }))
          }
          tell({ phase: 'importing', overallPercent: 96, cancellable: true })
          await server.create(ollamaNameOf(modelUrl), { files }, signal)
        }
        catch (error) {
          // A signal that has already aborted does not fire the event again, so a listener added
          // now would never run and the file would stay.
          if (signal.aborted)
            await done()
          else
            signal.addEventListener('abort', done, { once: true })
          throw error
        }
        await done()
      },

      async pull(model) {
        const count = createPullCount()
        return (await findServer(request)).pull(model, {
          signal,
          onProgress({ status, ...file }) {
            if (!status.includes('pulling'))
              return
            const { completed, total, percent } = count(file)
            tell({
              phase: 'downloading',
              overallPercent: Math.round(percent),
              bytesDownloaded: completed,
              bytesTotal: total,
              currentFile: file.digest ?? status,
              cancellable: true,
            })
          },
        })
      },
    }
  }
}
