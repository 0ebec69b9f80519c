/*
 * Hashes a file in a worker made for this one call, so the page stays responsive. The digest, an
 * error or an abort settles one promise, whichever comes first.
 */
import type { HashingAnswer, HashingRequest } from '#workers/modelHashingWorker.ts'

const SLICE_BYTES = 64 * 1024 ** 2

/** The digest of a file of any size, as Ollama writes it. A worker reads it piece by piece. */
export async function hashFile(file: Blob, { signal, onProgress }: { signal?: AbortSignal, onProgress?: (percent: number) => void } = {}): Promise<string> {
  // A signal that has already been aborted fires no event, so the listener below would miss it.
  signal?.throwIfAborted()
  const worker = new Worker(new URL('../../../workers/modelHashingWorker.ts', import.meta.url), { type: 'module' })
  const hashed = Promise.withResolvers<string>()
  worker.onerror = ({ message }) => hashed.reject(new Error(message))
  const abort = () => hashed.reject(signal!.reason)
  signal?.addEventListener('abort', abort)
  worker.onmessage = ({ data }: MessageEvent<HashingAnswer>) => {
    if ('error' in data)
      hashed.reject(new Error(data.error))
    else if ('digest' in data)
      hashed.resolve(data.digest)
    else
      onProgress?.(file.size > 0 ? data.hashedBytes / file.size * 100 : 100)
  }
  worker.postMessage({ file, sliceBytes: SLICE_BYTES } satisfies HashingRequest)
  try {
    return await hashed.promise
  }
  finally {
    signal?.removeEventListener('abort', abort)
    // Also stops a worker that is still reading after an abort.
    worker.terminate()
  }
}
