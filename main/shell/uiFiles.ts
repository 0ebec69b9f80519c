import { readFile } from 'node:fs/promises'
import { extname, resolve, sep } from 'node:path'
import mimeTypes from 'mime-types'
import { isolationHeaders, pageHeaders } from './pagePolicy.ts'

export interface UiAnswer {
  status: number
  headers: Record<string, string>
  body: Uint8Array | string
}

/** The page is the same at every route, so what it names relatively is asked for below the route. */
const ROOT_FOLDERS = ['assets', '_fonts']

/** The build puts a digest of the content into such names; kept scripts also keep their compiled form. */
const HASHED_NAME = /-[\w-]{8}\.\w+$/

/** Answers a path of the page with a file of the built UI; routes of the UI get the page itself. */
export async function answerUiRequest(root: string, path: string): Promise<UiAnswer> {
  let requested: string
  try {
    requested = decodeURIComponent(path.replace(/^\//, ''))
  }
  catch {
    return refuse(400, 'Bad Request')
  }
  if (requested === '')
    return answerPage(root)
  if (!isInside(root, requested)) {
    console.error(`Security: Blocked request for path outside public directory: ${requested}`)
    return refuse(404, 'Not Found')
  }
  const file = await answerFile(root, requested)
  if (file)
    return file
  if (extname(requested).length < 2)
    return answerPage(root)
  for (const folder of ROOT_FOLDERS) {
    const start = requested.lastIndexOf(`/${folder}/`)
    const rooted = start < 0 ? undefined : await answerFile(root, requested.slice(start + 1))
    if (rooted)
      return rooted
  }
  return refuse(404, 'Not Found')
}

async function answerPage(root: string): Promise<UiAnswer> {
  return await answerFile(root, 'index.html') ?? refuse(404, 'SPA fallback not found')
}

async function answerFile(root: string, requested: string): Promise<UiAnswer | undefined> {
  if (!isInside(root, requested))
    return undefined
  try {
    const type = mimeTypes.contentType(extname(requested)) || 'application/octet-stream'
    const headers = {
      ...isolationHeaders,
      'Content-Type': type,
      'X-Content-Type-Options': 'nosniff',
      'Cache-Control': HASHED_NAME.test(requested) ? 'max-age=31536000, immutable' : 'no-cache',
    }
    const body = await readFile(resolve(root, requested))
    // `no-store`, since a browser that keeps a page for "back" also keeps its connection: the next page would find the program in use.
    return { status: 200, headers: type.startsWith('text/html') ? { ...headers, ...pageHeaders(requested), 'Cache-Control': 'no-store' } : headers, body }
  }
  catch {
    // Missing, a folder or not readable: the caller has another answer.
    return undefined
  }
}

function isInside(root: string, requested: string): boolean {
  const path = resolve(root, requested)
  return path === root || path.startsWith(root + sep)
}

function refuse(status: number, body: string): UiAnswer {
  return { status, headers: {}, body }
}
