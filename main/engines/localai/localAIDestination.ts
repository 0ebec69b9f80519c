import type { DesktopLogger } from '../../shell/log/desktopLogger.ts'
import type { DestinationOf } from '../modelhub/modelHubJobs.ts'
import type { LocalAISettings } from './localAISettings.ts'
import { readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { parseModelRef } from '#shared/engines/modelReference.ts'
import { partsOfModel } from '../hfcache/modelParts.ts'
import { isModelFile } from '../llamacpp/modelsPaths.ts'
import { digestOfFile, placeBlob } from './ollamaBlobs.ts'
import { ollamaServer } from './ollamaServer.ts'

interface DestinationOptions {
  settings: Pick<LocalAISettings, 'read'>
  /** Nothing while the engine does not run. */
  localAddress: () => string | undefined
  cacheFolder: () => string
  log: DesktopLogger
}

/** Models of the hub's downloads for Local AI, and for Ollama servers elsewhere. */
export function createLocalAIDestination({ settings, localAddress, cacheFolder, log }: DestinationOptions): DestinationOf {
  return ({ modelUrl, targetOllama, signal, tell }) => {
    const address = targetOllama ?? { baseURL: localAddress() }
    if (!address.baseURL)
      throw new Error('Local AI is not running. Please start it and try again.')
    const server = ollamaServer({ ...address, baseURL: address.baseURL })
    const { repoId, specificFile } = parseModelRef(modelUrl)
    if (partsOfModel(specificFile ?? '').length > 1)
      throw new Error('Ollama takes no models that come in several files.')

    return {
      format: 'gguf',
      cacheFolder,

      async activate(snapshotFolder) {
        // Other files of the same commit may lie there from before.
        const file = specificFile ?? (await readdir(snapshotFolder, { recursive: true })).find(isModelFile)
        if (!file)
          throw new Error('Downloaded GGUF file not found.')
        const path = join(snapshotFolder, file)
        const name = basename(file)
        tell({ phase: 'verifying', overallPercent: 90, currentFile: name, cancellable: true })
        const digest = await digestOfFile(path, { log, signal })
        tell({ phase: 'importing', overallPercent: 94, cancellable: true })
        await (targetOllama ? server.upload(path, digest, signal) : placeBlob(path, { modelsPath: settings.read().modelsPath, digest, isOurs: true, log }))
        tell({ phase: 'importing', overallPercent: 96, cancellable: true })
        await server.create(basename(specificFile ?? repoId).replace(/\.gguf$/i, ''), { [name]: digest }, signal)
      },

      pull: model => server.pull(model, {
        signal,
        onProgress({ status, digest, completed = 0, total = 0 }) {
          if (status.includes('pulling'))
            tell({ phase: 'downloading', overallPercent: total > 0 ? Math.round(completed / total * 100) : 0, bytesDownloaded: completed, bytesTotal: total, currentFile: digest ?? status, cancellable: true })
        },
      }),
    }
  }
}
