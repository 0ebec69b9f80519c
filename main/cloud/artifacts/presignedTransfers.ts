import type { Response } from 'undici'
import type { ArtifactUploadProgress, PresignedTarget } from '#shared/cloud/artifactsApiClient.ts'
import { createWriteStream } from 'node:fs'
import { Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { outsideFetch } from '#main/shell/outsideFetch.ts'
import { percentOf } from '#shared/cloud/artifactsApiClient.ts'

/** The client says only "fetch failed"; what went wrong stands in the cause. */
export const reachOutside: typeof outsideFetch = (...request) => outsideFetch(...request).catch((error: Error) => {
  if (error.name === 'TimeoutError')
    throw new Error('The account service does not answer.', { cause: error })
  const { message, code } = (error.cause ?? {}) as NodeJS.ErrnoException
  throw message || code ? new Error(message || code, { cause: error }) : error
})

interface UploadOptions {
  /** The service that has named the upload's address. */
  namedBy: string
  signal?: AbortSignal
  onProgress?: (progress: ArtifactUploadProgress) => void
}

/** A large item arrives in thousands of pieces, but the page needs each whole percent only once. */
function reportPercents(report: (bytes: number, percent?: number) => void, total: number) {
  let bytes = 0
  let last: number | undefined
  return (chunk: Uint8Array) => {
    bytes += chunk.length
    const percent = percentOf(bytes, total)
    if (percent === undefined || percent !== last)
      report(bytes, percent)
    last = percent
  }
}

/** Sends an item to the address that was signed for it, and answers what the storage says. */
export async function uploadToPresigned(
  { url, method, fields, headers, objectKey }: PresignedTarget,
  content: Blob,
  { namedBy, signal, onProgress }: UploadOptions,
): Promise<Response> {
  signal?.throwIfAborted()
  const report = (bytesSent: number) => onProgress?.({ objectKey, bytesSent, totalBytes: content.size, percent: percentOf(bytesSent, content.size) })
  const sendWhole = async (body: RequestBody, headers?: Headers) => {
    report(0)
    const response = await reachOutside(url, { method, headers, body, signal, namedBy })
    if (response.ok)
      report(content.size)
    return response
  }

  if (method === 'POST') {
    // The client takes only its own kind of form.
    const { FormData } = await import('undici')
    const form = new FormData()
    for (const [name, value] of Object.entries(fields ?? {}))
      form.append(name, value)
    form.append('file', content)
    return sendWhole(form)
  }
  if (method !== 'PUT')
    throw new Error(`Invalid presigned method for upload: ${method}`)

  const sent = new Headers(headers ?? {})
  if (!sent.has('content-type'))
    sent.set('content-type', content.type)
  // Storages refuse an upload that does not name its length first.
  sent.set('content-length', String(content.size))
  const count = reportPercents(report, content.size)
  async function* counted() {
    for await (const chunk of content.stream()) {
      count(chunk)
      yield chunk
    }
  }
  try {
    return await reachOutside(url, { method, headers: sent, body: counted(), duplex: 'half', signal, namedBy })
  }
  catch (error) {
    if (signal?.aborted)
      throw error
    // Some answers ask to send again, which a stream cannot do. For whole content `fetch` sets the length itself.
    sent.delete('content-length')
    return sendWhole(content as RequestBody, sent)
  }
}

type RequestBody = NonNullable<Parameters<typeof outsideFetch>[1]>['body']

/** The status says little; the storage's own words follow it. */
export async function assertStored(response: Response, failure = 'HTTP'): Promise<void> {
  if (!response.ok)
    throw new Error(`${failure} ${response.status} ${response.statusText} ${await response.text()}`.trim())
}

interface DownloadOptions {
  namedBy: string
  signal?: AbortSignal
  onProgress?: (progress: { objectKey: string, bytesReceived: number, totalBytes?: number, percent?: number }) => void
}

export async function downloadPresignedToFile(
  { url, method, headers, objectKey }: PresignedTarget,
  path: string,
  { namedBy, signal, onProgress }: DownloadOptions,
): Promise<void> {
  if (method !== 'GET')
    throw new Error(`Invalid presigned method for download: ${method}`)
  const { ok, status, statusText, headers: answered, body } = await reachOutside(url, { headers: headers ?? {}, signal, namedBy })
  if (!ok || !body)
    throw new Error(`Download failed: ${status} ${statusText}`)
  const total = Number(answered.get('content-length')) || undefined
  const count = reportPercents((bytesReceived, percent) => onProgress?.({ objectKey, bytesReceived, totalBytes: total, percent }), total ?? 0)
  await pipeline(body, new Transform({
    transform(chunk: Uint8Array, _, done) {
      count(chunk)
      done(null, chunk)
    },
  }), createWriteStream(path), { signal })
}
