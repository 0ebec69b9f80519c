/*
 * Turns an address into the readable content of a page, or into a file if the caller takes files.
 * `getWebContentInfo` wraps `fetchWithDefuddle` and makes a status of each failure. Below it,
 * `readPage` loads the bytes within a limit, has a reader thread extract them, and starts over
 * when the page leads on to another. The preview picture is fetched last, and the page is returned
 * even without it. One signal runs through all these steps.
 */
import type { Response } from 'undici'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { WebContentAnswer, WebContentRequest } from '#shared/channels/reading.ts'
import type { WebFile } from '#shared/web/webContent.ts'
import type { ExtractedPage } from './extractPage.ts'
import type { ReaderThreads } from './readerThreads.ts'
import { normalizeDefuddleFetchOptions } from './extractionOptions.ts'
import { fetchFromWeb, normalizeWebContentUrl, readResponseBytesWithLimit } from './fetchFromWeb.ts'
import { kindOfPage, nameInAddress } from './pageText.ts'

const WEB_CONTENT_MAX_BYTES = 12 * 1024 * 1024
/**
 * A picture above this is left out, whereas a page or file above its limit fails the reading. As
 * base64, 6 MiB grow to 8 MiB of text.
 */
const WEB_CONTENT_IMAGE_MAX_BYTES = 6 * 1024 * 1024
const WEB_FILE_MAX_BYTES = 64 * 1024 * 1024

export type ReadingLog = Pick<DesktopLogger, 'debug' | 'info' | 'warn' | 'error'>

interface ReadingSurroundings {
  readers: ReaderThreads
  log: ReadingLog
  signal: AbortSignal
}

type FoundPage = Omit<ExtractedPage, 'leadsTo'> & { file?: WebFile }
type ReadPage = FoundPage & { url: string, thumbnailDataUrl?: string }

/** How many pages in a row may lead on to another page. */
const MOST_STEPS = 5

const normalizeWebsiteContentFormat = (format: unknown) => format === 'html' ? 'html' : 'markdown'

/** Reads one page of the web. Never fails: the answer's status says what became of it. */
export async function getWebContentInfo(request: WebContentRequest, surroundings: ReadingSurroundings): Promise<WebContentAnswer> {
  const { log } = surroundings
  const contentFormat = normalizeWebsiteContentFormat(request.contentFormat)
  // The data is empty but complete in shape, so a reader of the answer finds the same fields as
  // after a success.
  const refuse = (status: number, url: string, error: string): WebContentAnswer =>
    ({ code: status, status, error, data: { title: '', description: '', url, content: '', links: {}, contentFormat } })

  const given = request.url ?? ''
  if (!given.trim()) {
    log.error('URL is required for web content fetch.')
    return refuse(400, given, 'URL is required for web content fetch.')
  }
  let url: string
  // Kept apart from the reading below, so that an unusable address gives 400 and whatever fails
  // later gives 500.
  try {
    url = normalizeWebContentUrl(given)
  }
  catch (error) {
    log.warn('Invalid URL for web content fetch.')
    return refuse(400, given, (error as Error).message)
  }
  try {
    // The author is taken out because the answer does not carry it, and a file goes beside the
    // data, not into it.
    const { author: _, description = '', file, ...page } = await fetchWithDefuddle(url, request, surroundings)
    return { code: 200, status: 200, data: { ...page, description }, ...file && { file } }
  }
  catch (error) {
    // Only the host is logged, not the whole address. `describeFailure` helps with this, as it
    // prefers the cause, which for a refused page holds the status alone.
    log.error(`A page of ${new URL(url).host} could not be read:`, describeFailure(error))
    return refuse(500, url, describeFailure(error))
  }
}

/** The readable part of a page with its preview picture; fails when there is none to be had. */
export async function fetchWithDefuddle(address: string, wishes: Omit<WebContentRequest, 'url'>, surroundings: ReadingSurroundings): Promise<ReadPage> {
  const url = normalizeWebContentUrl(address)
  const { page, foundAt } = await readPage(url, wishes, surroundings)
  // The page where the reading ended names the picture, not the address first asked for, so the
  // picture is held to what that page may lead to.
  const thumbnailDataUrl = page.thumbnailUrl && await fetchImageDataUrl(page.thumbnailUrl, { namedBy: foundAt, ...surroundings })
  return { ...page, url, thumbnailDataUrl: thumbnailDataUrl || undefined }
}

/** Shortened links of some sites lead browsers on by a mark in their page. */
async function readPage(
  url: string,
  wishes: Omit<WebContentRequest, 'url'>,
  surroundings: ReadingSurroundings,
  namedBy?: string,
  steps = MOST_STEPS,
): Promise<{ page: FoundPage, foundAt: string }> {
  const { contentFormat, defuddleOptions, takesFiles } = wishes
  const { readers, log, signal } = surroundings
  log.info(`Reading a page of ${new URL(url).host}`)
  const { response, address: foundAt } = await fetchFromWeb(url, { signal, namedBy })
  const contentType = response.headers.get('content-type') ?? ''
  // Has to come before the next check, which refuses the same kinds. Pages and plain text are
  // extracted even when files are welcome; "application/pdf" becomes a file.
  if (takesFiles && response.ok && kindOfPage(contentType) === 'other') {
    const file = { name: nameInAddress(foundAt), type: contentType.split(';')[0]!.trim().toLowerCase(), bytes: await readBody(response, WEB_FILE_MAX_BYTES) }
    return { page: { title: file.name, content: '', links: {}, file }, foundAt }
  }
  if (!response.ok || kindOfPage(contentType) === 'other') {
    // Nobody will read this body, and left open it would keep its connection occupied.
    await response.body?.cancel()
    const status = `${response.status} ${response.statusText}`
    // The cause carries only the status, such as "404 Not Found", and that is what
    // `describeFailure` shows.
    throw response.ok ? new Error(`It is no page to read but "${contentType}"`) : new Error(`Failed to fetch ${url}: ${status}`, { cause: new Error(status) })
  }
  const bytes = await readBody(response, WEB_CONTENT_MAX_BYTES)
  const form = { contentFormat: normalizeWebsiteContentFormat(contentFormat), options: normalizeDefuddleFetchOptions(defuddleOptions) } as const
  const { leadsTo, ...page } = await readers.read(signal, reader => reader.ask('extractPage', { bytes, contentType, address: foundAt }, form))
  // With five steps at the start, up to six pages are loaded, and the sixth is returned even if it
  // leads on. Redirects are counted separately in `fetchFromWeb`. Passing `foundAt` on makes this
  // page answer for the next address.
  return leadsTo && steps > 0 ? readPage(leadsTo, wishes, surroundings, foundAt, steps - 1) : { page, foundAt }
}

async function readBody(response: Response, limit: number): Promise<Uint8Array> {
  const bytes = await readResponseBytesWithLimit(response, limit)
  if (!bytes)
    throw new Error(`Web content exceeds ${limit} byte limit`)
  return bytes
}

/** The picture as a data URL, so that it shows without asking its site again; nothing when it cannot be fetched. */
async function fetchImageDataUrl(
  address: string,
  { namedBy, log, signal }: { namedBy: string, log: ReadingLog, signal: AbortSignal },
): Promise<string | undefined> {
  try {
    // An address that is not http or https fails here, inside the `try`, and so only costs the
    // picture.
    const { response } = await fetchFromWeb(normalizeWebContentUrl(address), { signal, namedBy })
    const contentType = response.headers.get('content-type')?.split(';')[0]!.trim().toLowerCase() ?? ''
    if (!response.ok || !contentType.startsWith('image/')) {
      await response.body?.cancel()
      return undefined
    }
    const bytes = await readResponseBytesWithLimit(response, WEB_CONTENT_IMAGE_MAX_BYTES)
    // Covers both a picture over the limit, where there are no bytes, and an empty body, which
    // would make a data URL without a picture.
    return bytes?.length ? `data:${contentType};base64,${Buffer.from(bytes).toString('base64')}` : undefined
  }
  catch (error) {
    // Being stopped or running out of time ends here as well, so `fetchWithDefuddle` still returns
    // the page it has already read.
    log.warn('Failed to fetch the preview picture of a page', describeFailure(error))
    return undefined
  }
}

/** `fetch` says only "fetch failed"; the reason stands in the error's cause. */
function describeFailure(error: unknown): string {
  const { name, message, cause } = error as Error
  // `AbortSignal.timeout` aborts with an error of this name.
  if (name === 'TimeoutError')
    return 'It takes too long'
  // When Node has tried several addresses of a host in vain, the cause can have an empty message,
  // and only its code, such as "ECONNREFUSED", tells what happened.
  return cause instanceof Error ? cause.message || (cause as NodeJS.ErrnoException).code! : message
}
