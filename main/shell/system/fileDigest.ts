import type { ThreadLog } from '#main/threads/threadService.ts'
import type { DigestFunctions } from './digestService.ts'
import { createThread } from '#main/threads/thread.ts'

/** Reads the file in a thread: it may have many gigabytes. */
export async function sha256OfFile(path: string, { log, signal }: { log: ThreadLog, signal?: AbortSignal }): Promise<string> {
  signal?.throwIfAborted()
  const thread = createThread<DigestFunctions>({ module: new URL('./digestService.ts', import.meta.url), settings: undefined, log })
  const stop = () => void thread.stop()
  signal?.addEventListener('abort', stop, { once: true })
  try {
    return await thread.ask('sha256', path)
  }
  catch (error) {
    throw signal?.aborted ? signal.reason : error
  }
  finally {
    signal?.removeEventListener('abort', stop)
    await thread.stop()
  }
}
