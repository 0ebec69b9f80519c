/** What a worker answers to its only request. Aborting ends the work at once. */
export async function askWorker<Answer>(worker: Worker, request: unknown, signal?: AbortSignal): Promise<Answer> {
  const { promise, resolve, reject } = Promise.withResolvers<Answer>()
  const stop = () => reject(signal!.reason)
  try {
    signal?.throwIfAborted()
    signal?.addEventListener('abort', stop)
    worker.addEventListener('message', ({ data }: MessageEvent<Answer>) => resolve(data))
    worker.addEventListener('error', event => reject(new Error(event.message || 'The worker did not start')))
    worker.postMessage(request)
    return await promise
  }
  finally {
    signal?.removeEventListener('abort', stop)
    worker.terminate()
  }
}
