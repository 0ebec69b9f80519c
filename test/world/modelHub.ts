/*
 * Serves searches, descriptions and files of repositories held in memory. A path is split into
 * owner, name and the rest, then answered either as an API request or as a download. Downloads
 * follow the settings in `line`, which can slow, cut, refuse or falsify them. The handler reads
 * `repositories` and `line` on each request, and the returned object holds the same two objects,
 * so changes made to them there take effect at once.
 */
import type { StandIn } from './standIn.ts'
import { createHash } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import { sendJson, startStandIn } from './standIn.ts'

/** Files of public models by repository and path. Their contents may be changed while it runs. */
export type ModelRepositories = Record<string, Record<string, Uint8Array | string>>

export interface ModelHub extends StandIn {
  repositories: ModelRepositories
  /**
   * How files are served from now on: `cutAt` breaks one answer off after so many bytes and the next at
   * once, `cutEach` breaks off every answer, `isBusy` refuses one file, and `isDamaged` sends zeros.
   */
  line: { bytesPerSecond?: number, cutAt?: number, cutEach?: number, ignoresRanges?: boolean, isBusy?: boolean, isDamaged?: boolean }
}

const COMMIT = 'c0ffee0000000000000000000000000000000000'
const bytesOf = (content: Uint8Array | string) => typeof content === 'string' ? Buffer.from(content) : Buffer.from(content)

function describeFile([path, content]: [string, Uint8Array | string]) {
  const bytes = bytesOf(content)
  // Git's own hash of a file: SHA-1 over "blob", the size, a zero byte and the contents. Large
  // files also carry a plain SHA-256 of their contents.
  const oid = createHash('sha1').update(`blob ${bytes.length}\0`).update(bytes).digest('hex')
  const isLarge = /\.(?:gguf|safetensors|bin)$/.test(path)
  return { type: 'file', path, size: bytes.length, oid, ...isLarge && { lfs: { oid: createHash('sha256').update(bytes).digest('hex'), size: bytes.length } } }
}

/** Repositories of the owner "gated" want a signature first. */
function searchRepositories(repositories: ModelRepositories, parameters: URLSearchParams) {
  // Without a search this is one empty word, which every id contains.
  const words = (parameters.get('search') ?? '').toLowerCase().split(' ')
  const author = parameters.get('author')
  return Object.entries(repositories)
    .filter(([id, files]) => words.every(word => id.toLowerCase().includes(word)) && (!author || id.startsWith(`${author}/`)) && Object.keys(files).some(path => path.endsWith(`.${parameters.get('filter')}`)))
    .map(([id], index) => ({ _id: String(index), id, downloads: 1234 * (index + 1), likes: index * 7, gated: id.startsWith('gated/') ? 'auto' : false }))
}

/** What the program needs of the public hub for models: its search, lists and files. */
export async function startModelHub({ port, repositories = {} }: { port?: number, repositories?: ModelRepositories } = {}): Promise<ModelHub> {
  const line: ModelHub['line'] = {}
  const standIn = await startStandIn(async ({ path, headers }, response) => {
    // Decoding comes after the split, so an encoded slash stays within its part.
    const parts = path.split('?')[0]!.split('/').slice(1).map(decodeURIComponent)
    const isApi = parts[0] === 'api'
    if (isApi && parts.length === 2)
      return sendJson(response, searchRepositories(repositories, new URL(path, 'http://hub').searchParams))
    // API paths lose "api" and the part after it. In a download path the fourth part, the
    // revision, is skipped, and `rest` is the path of the file.
    const [owner, name, kind, , ...rest] = isApi ? parts.slice(2) : parts
    const files = repositories[`${owner}/${name}`]
    if (!files)
      return sendJson(response, { error: 'Repository not found' }, 401)
    if (isApi && kind === 'revision')
      return sendJson(response, { id: `${owner}/${name}`, sha: COMMIT })
    if (isApi && kind === 'tree')
      return sendJson(response, Object.entries(files).map(describeFile))
    if (isApi)
      return sendJson(response, { id: `${owner}/${name}`, sha: COMMIT, siblings: Object.keys(files).map(rfilename => ({ rfilename })) })

    const content = files[rest.join('/')]
    if (content === undefined)
      return sendJson(response, { error: 'Entry not found' }, 404)
    // Applies to one request: the setting removes itself.
    if (line.isBusy) {
      delete line.isBusy
      return sendJson(response, { error: 'Too many requests' }, 429)
    }
    const whole = line.isDamaged ? new Uint8Array(content.length) : bytesOf(content)
    // Only the start of a range is honoured; an end is ignored and the answer runs to the end of
    // the file.
    const start = line.ignoresRanges ? 0 : Number(/^bytes=(\d+)-/.exec(String(headers.range))?.[1] ?? 0)
    // An empty file asked for from 0 is still served with 200.
    if (start >= whole.length && start > 0)
      return response.writeHead(416, { 'content-range': `bytes */${whole.length}` }).end()
    const part = whole.subarray(start)
    // The length announced is that of the uncut part, so a client can tell that a cut answer is
    // incomplete.
    response.writeHead(start > 0 ? 206 : 200, { 'content-length': part.length, ...start > 0 && { 'content-range': `bytes ${start}-${whole.length - 1}/${whole.length}` } })
    const cutAt = line.cutAt ?? line.cutEach
    // With `cutAt` 1000 this answer stops after 1000 bytes and leaves 0, the next stops at 0 and
    // leaves nothing, and the one after that is whole unless `cutEach` is set.
    line.cutAt = line.cutAt ? 0 : undefined
    const sent = cutAt === undefined ? part : part.subarray(0, cutAt)
    // Fifty pieces a second, with the pause of 20 ms below: 1,000,000 bytes per second makes
    // pieces of 20,000.
    const pieceSize = line.bytesPerSecond ? Math.ceil(line.bytesPerSecond / 50) : 1024 * 1024
    for (let position = 0; position < sent.length && !response.destroyed; position += pieceSize) {
      await new Promise(resolve => response.write(sent.subarray(position, position + pieceSize), resolve))
      if (line.bytesPerSecond)
        await wait(20)
    }
    // A cut answer closes the connection instead of ending the response properly.
    if (cutAt === undefined)
      response.end()
    else
      response.socket?.end(() => response.destroy())
  }, port)
  return Object.assign(standIn, { repositories, line })
}
