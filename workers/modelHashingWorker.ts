import { IncrementalSHA256 } from '#ui/engines/ollama/incrementalSHA256.ts'

export interface HashingRequest { file: Blob, sliceBytes: number }
export type HashingAnswer = { hashedBytes: number } | { digest: string } | { error: string }

const answer = (message: HashingAnswer) => globalThis.postMessage(message)

/** Reads the next piece only when the last one is done, so that a large file never fills the memory. */
async function hash({ file, sliceBytes }: HashingRequest): Promise<void> {
  const hasher = new IncrementalSHA256()
  for (let start = 0; start < file.size; start += sliceBytes) {
    const slice = await file.slice(start, start + sliceBytes).arrayBuffer()
    hasher.update(new Uint8Array(slice))
    answer({ hashedBytes: start + slice.byteLength })
  }
  answer({ digest: hasher.finalize() })
}

globalThis.addEventListener(
  'message',
  ({ data }: MessageEvent<HashingRequest>) => void hash(data).catch(error => answer({ error: String(error.message ?? error) })),
)
