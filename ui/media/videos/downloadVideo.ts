/*
 * Fetches a finished video and returns it as a File whose type starts with video/. An answer in
 * JSON or text may name the real address, which is then followed. The kind is settled by the first
 * bytes, then the declared type, then the path. The whole run sits inside insist, so a failed
 * connection or a 503 starts it again from the first address, while a 404 ends it at once.
 */
import type { DirectAccess } from '#ui/models/providers/vendorProviders.ts'
import { APICallError } from '@ai-sdk/provider'
import { HEAD_LENGTH, sniffMimeType } from '#ui/context/reading/fileKind.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { mediaTypeOf } from '#ui/data/files/mediaTypeOf.ts'
import { fetchOutside, insist, untilRead } from './videoJob.ts'

/** Some services answer with the address of the file first. */
const MAX_DETOURS = 2

/**
 * Searches depth first, in the order of the properties, and takes the first string that begins
 * like a web address. Arrays are walked too; numbers, null and other strings give undefined.
 */
function findAddress(value: unknown): string | undefined {
  if (typeof value === 'string')
    return /^https?:\/\//i.test(value) ? value : undefined
  return typeof value === 'object' && value !== null ? Object.values(value).map(findAddress).find(Boolean) : undefined
}

/** The provider's key is for the provider alone: a file may lie with somebody else. */
function headersFor(address: string, access: DirectAccess | undefined) {
  return access && new URL(access.baseURL).origin === new URL(address).origin ? access.headers : {}
}

interface DownloadOptions { access?: DirectAccess, signal: AbortSignal }

/** A finished video. */
export const downloadVideo = (address: string, options: DownloadOptions): Promise<File> => insist(() => download(address, options), options.signal)

async function download(address: string, { access, signal }: DownloadOptions, detours = 0): Promise<File> {
  const response = await fetchOutside(address, { headers: headersFor(address, access), signal })
  if (!response.ok) {
    throw new APICallError({
      message: t('mediaStudio.errors.download', { status: response.status }),
      url: address,
      requestBodyValues: {},
      statusCode: response.status,
    })
  }
  const body = await untilRead(response.blob())
  const declared = response.headers.get('content-type')?.split(';')[0] ?? ''
  // With a limit of 2, at most three addresses are asked in one run. A third answer in JSON is not
  // followed and ends below as no video file.
  if (/json|^text\//.test(declared) && detours < MAX_DETOURS) {
    const next = findAddress(tryParseJson(await body.text()))
    if (next && next !== address)
      return download(next, { access, signal }, detours + 1)
  }
  if (body.size === 0)
    throw new Error(t('mediaStudio.errors.emptyVideo'))
  // Many servers call every file a stream of bytes.
  const known = sniffMimeType(new Uint8Array(await body.slice(0, HEAD_LENGTH).arrayBuffer())) || declared
  // A telling type stands: text/html is refused even if the path ends in .mp4. Something vague
  // such as application/octet-stream leaves the decision to the path.
  const type = known.startsWith('video/') ? known : /json|^(?:text|image|audio)\//.test(known) ? known : mediaTypeOf(new URL(address).pathname)
  if (!type.startsWith('video/'))
    throw new Error(t('mediaStudio.errors.noVideoFile', { type: type || declared }))
  return new File([body], 'video', { type })
}
