/*
 * Computes the digest of a file in a thread that is started for this one question and stopped
 * afterwards, whatever the outcome. Aborting the signal stops the thread early.
 */
import type { ThreadLog } from '#main/threads/threadService.ts'
import type { DigestFunctions } from './digestService.ts'
import { createThread } from '#main/threads/thread.ts'

interface ReadingOptions { log: ThreadLog, signal?: AbortSignal }

export const sha256OfFile = (path: string, options: ReadingOptions): Promise<string> => digestOfFile('sha256', path, options)
export const sha512OfFile = (path: string, options: ReadingOptions): Promise<string> => digestOfFile('sha512', path, options)

/** Reads the file in a thread: it may have many gigabytes. */
async function digestOfFile(algorithm: Parameters<DigestFunctions['digest']>[0], path: string, { log, signal }: ReadingOptions): Promise<string> {
  // A signal that is already aborted fires no further event, so the listener below would never
  // stop the thread.
  signal?.throwIfAborted()
  const thread = createThread<DigestFunctions>({ module: new URL('./digestService.ts', import.meta.url), settings: undefined, log })
  const stop = () => void thread.stop()
  signal?.addEventListener('abort', stop, { once: true })
  try {
    return await thread.ask('digest', algorithm, path)
  }
  catch (error) {
    // After an abort the caller gets the signal's own reason, not whatever error the stopped
    // thread left behind.
    throw signal?.aborted ? signal.reason : error
  }
  finally {
    // A signal may outlive this call and would otherwise gather one listener for each digest.
    signal?.removeEventListener('abort', stop)
    await thread.stop()
  }
}
