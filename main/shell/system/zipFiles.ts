import type { Dirent } from 'node:fs'
import type { FileHandle } from 'node:fs/promises'
import type { UnpackedLink } from './zipLinks.ts'
import type { ZipEntry } from './zipRecords.ts'
import { isUtf8 } from 'node:buffer'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, open, readdir, realpath, rm, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { PassThrough, Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { crc32, createDeflateRaw, createInflateRaw, deflateRawSync } from 'node:zlib'
import { encodeWindowsPathSegment } from '#main/storage/storagePaths.ts'
import { ensureRoom } from './files.ts'
import { comparablePath } from './nativePaths.ts'
import { isInside, isLink, LINK_MODE, makeLinks, readInnerLink } from './zipLinks.ts'
import { damaged, DEFLATED, directoryRecord, endRecords, fileHeader, findContent, MAX_32, readDirectory, STORED } from './zipRecords.ts'

/**
 * ZIP archives of any size, written to and read from disk piece by piece. The tools of the systems are missing
 * on some machines and end at 2 GB on others.
 */

export interface ZipSource {
  /** Ends with "/" for an empty folder. */
  name: string
  /** As bytes where a name on the way is not UTF-8, as old archives leave them on Linux: no text names such a file. */
  path: string | Buffer
  /** Where the link leads, when the file goes in as one. */
  link?: string
}

/** Called for each file that may not be read and is left out. Without this function, such a file makes the whole work fail. */
type OnUnreadable = (path: string) => void

interface Search {
  signal: AbortSignal
  followsLinks: boolean
  /** Links that stay below `root` are answered as links. */
  keepsLinks: boolean
  onUnreadable?: OnUnreadable
  /** Where the search began. */
  root: string
  /** The folders from which links have led here. */
  origins: string[]
}

/**
 * The files and the empty folders below a folder. Their names in the archive begin with the prefix. Links are only
 * followed where no stranger has written: they may lead to anything. Those to files of the same folder always are.
 */
export async function* listFiles(
  folder: string,
  prefix: string,
  signal: AbortSignal,
  options: Partial<Pick<Search, 'followsLinks' | 'keepsLinks' | 'onUnreadable'>> = {},
): AsyncGenerator<ZipSource> {
  // Fails when the folder's disk is gone: `listBelow` only passes over what is missing.
  await stat(folder)
  yield* listBelow(folder, prefix, { followsLinks: false, keepsLinks: false, ...options, signal, root: folder, origins: [] })
}

async function* listBelow(folder: string | Buffer, prefix: string, search: Search): AsyncGenerator<ZipSource> {
  const entries = await readdir(folder, { withFileTypes: true, encoding: 'buffer' }).catch(passOver(folder, search.onUnreadable))
  if (entries?.length === 0 && prefix)
    yield { name: prefix, path: folder }
  const names = readNames(entries?.map(({ name }) => name) ?? [])
  for (const [index, entry] of entries?.entries() ?? []) {
    search.signal.throwIfAborted()
    const path = pathBelow(folder, entry.name)
    const name = prefix + names[index]
    const link = search.keepsLinks && entry.isSymbolicLink() && typeof path === 'string' ? await readInnerLink(path, search.root) : undefined
    if (link) {
      yield { name, path, link }
      continue
    }
    const found = entry.isSymbolicLink() ? await follow(path, folder, search) : { kind: entry, search }
    if (found?.kind.isDirectory())
      yield* listBelow(path, `${name}/`, found.search)
    else if (found?.kind.isFile())
      yield { name, path }
  }
}

/** What is no UTF-8 is read as Latin-1, and never like a name beside it. */
function readNames(names: Buffer[]): string[] {
  const texts = new Set(names.filter(name => isUtf8(name)).map(String))
  return names.map((name) => {
    if (isUtf8(name))
      return name.toString()
    let text = name.toString('latin1')
    while (texts.has(text))
      text = `_${text}`
    texts.add(text)
    return text
  })
}

function pathBelow(folder: string | Buffer, name: Buffer): string | Buffer {
  return typeof folder === 'string' && isUtf8(name) ? join(folder, name.toString()) : Buffer.concat([Buffer.from(folder), Buffer.from('/'), name])
}

/** Read like this, different bytes stay different. */
const PATH_ENCODING = 'latin1'

/** Nothing for a link that leads nowhere, or to a folder around it, where it would be met again. */
async function follow(
  path: string | Buffer,
  folder: string | Buffer,
  search: Search,
): Promise<{ kind: Pick<Dirent, 'isDirectory' | 'isFile'>, search: Search } | undefined> {
  const kind = await stat(path).catch(() => undefined)
  if (!kind)
    return undefined
  // Real paths are only asked for links: some drives of Windows cannot tell them.
  const [target, origin, root] = await Promise.all([path, folder, search.root].map(place => realpath(place, PATH_ENCODING))) as [string, string, string]
  if (kind.isFile())
    return search.followsLinks || isInside(target, root) ? { kind, search } : undefined
  const origins = [...search.origins, origin]
  return search.followsLinks && !origins.some(other => isInside(other, target)) ? { kind, search: { ...search, origins } } : undefined
}

/** Windows also answers so for files that another program holds. */
const FORBIDDEN = ['EACCES', 'EPERM', 'EBUSY']

/** A file that was deleted since its folder was read does not make the archive fail. */
function passOver(path: string | Buffer, onUnreadable?: OnUnreadable) {
  return (error: NodeJS.ErrnoException): undefined => {
    if (onUnreadable && FORBIDDEN.includes(error.code ?? ''))
      onUnreadable(String(path))
    else if (error.code !== 'ENOENT')
      throw error
  }
}

/** A folder that its owner alone may open. */
const FOLDER_MODE = 0o40700
const [SAMPLE_PIECES, PIECE_SIZE] = [8, 8192]

/** Pictures and the like hardly get smaller, and packing them takes nine times as long as copying. */
async function isWorthPacking(file: FileHandle, size: number): Promise<boolean> {
  if (size < 2 * SAMPLE_PIECES * PIECE_SIZE)
    return true
  const sample = Buffer.alloc(SAMPLE_PIECES * PIECE_SIZE)
  for (let piece = 0; piece < SAMPLE_PIECES; piece++)
    await file.read(sample, piece * PIECE_SIZE, PIECE_SIZE, Math.floor(piece * (size - PIECE_SIZE) / (SAMPLE_PIECES - 1)))
  return deflateRawSync(sample, { level: 1 }).length < 0.9 * sample.length
}

/** Asks for each file only when the one before is packed. */
export async function writeZip(
  target: string,
  sources: Iterable<ZipSource> | AsyncIterable<ZipSource>,
  signal: AbortSignal,
  onUnreadable?: OnUnreadable,
): Promise<void> {
  const archive = await open(target, 'w')
  try {
    const entries: ZipEntry[] = []
    let position = 0
    const write = async (bytes: Uint8Array) => {
      for (let written = 0; written < bytes.length;)
        written += (await archive.write(bytes, written, bytes.length - written, position + written)).bytesWritten
      position += bytes.length
    }
    for await (const { name, path, link } of sources) {
      if (name.endsWith('/') || link) {
        const text = Buffer.from(link ?? '')
        const entry: ZipEntry = {
          name,
          mode: link ? LINK_MODE : FOLDER_MODE,
          method: STORED,
          crc: crc32(text),
          packedSize: text.length,
          size: text.length,
          offset: position,
        }
        await write(Buffer.concat([fileHeader(entry, false), text]))
        entries.push(entry)
        continue
      }
      const file: FileHandle | undefined = await open(path).catch(passOver(path, onUnreadable))
      if (!file)
        continue
      try {
        const { size, mode } = await file.stat()
        const isPacked = await isWorthPacking(file, size)
        const entry: ZipEntry = { name, mode, method: isPacked ? DEFLATED : STORED, crc: 0, packedSize: 0, size: 0, offset: position }
        // Packing makes some files a little larger.
        const isLarge = size > MAX_32 * 0.99
        await write(fileHeader(entry, isLarge))
        const begin = position
        const measure = new Transform({
          transform(bytes: Buffer, _, done) {
            entry.crc = crc32(bytes, entry.crc)
            entry.size += bytes.length
            done(null, bytes)
          },
        })
        await pipeline(
          file.createReadStream({ highWaterMark: 1 << 18 }),
          measure,
          isPacked ? createDeflateRaw({ level: 4 }) : new PassThrough(),
          async (packed: AsyncIterable<Uint8Array>) => {
            for await (const bytes of packed)
              await write(bytes)
          },
          { signal },
        )
        entry.packedSize = position - begin
        const header = fileHeader(entry, isLarge)
        await archive.write(header, 0, header.length, entry.offset)
        entries.push(entry)
      }
      finally {
        await file.close()
      }
    }
    const offset = position
    for (const entry of entries)
      await write(directoryRecord(entry))
    await write(endRecords(entries.length, offset, position - offset))
  }
  finally {
    await archive.close()
  }
}

/** Where an entry belongs below the folder. Nothing may leave it. */
function placeOf(folder: string, name: string, platform: NodeJS.Platform): string | undefined {
  const segments = name.replace(/\/$/, '').split('/')
  // A name that was stored in encoded form may still hold a backslash. On Windows that also separates folders, and could lead elsewhere.
  const isMisleading = (segment: string) =>
    !segment || segment === '.' || segment === '..' || segment.includes('\0') || (platform === 'win32' && segment.includes('\\'))
  if (segments.some(isMisleading))
    return undefined
  return join(folder, ...platform === 'win32' ? segments.map(encodeWindowsPathSegment) : segments)
}

const LONGEST_NAME = 255

/** Windows and macOS take names that differ only in their case for one. There files get a name of their own, and folders become one. */
function keepApart(names: string[], platform: NodeJS.Platform): string[] {
  const comparable = (name: string) => comparablePath(name, platform)
  const sorted = names.map(comparable).sort()
  /** Searches by halves: a list of all folders on the way to deep ones would fill the memory. */
  const isFolder = (path: string) => {
    let [start, end] = [0, sorted.length]
    while (start < end) {
      const middle = (start + end) >> 1
      if (sorted[middle]! < `${path}/`)
        start = middle + 1
      else
        end = middle
    }
    return sorted[start]?.startsWith(`${path}/`) ?? false
  }
  const files = new Map<string, string>()
  return names.map((name) => {
    let own = name
    while (!name.endsWith('/') && (isFolder(comparable(own)) || (files.get(comparable(own)) ?? name) !== name)) {
      own = own.replace(/[^/]*$/, '_$&')
      // No system takes a longer name, and thousands of such names would take hours.
      if (own.length > name.length + LONGEST_NAME)
        throw damaged()
    }
    files.set(comparable(own), name)
    return own
  })
}

interface ReadOptions {
  isWanted: (name: string) => boolean
  /** The folder of the archive that a link of this name may not leave. Without one, links and the like become plain files. */
  linksWithin?: (name: string) => string | undefined
  signal?: AbortSignal
  platform?: NodeJS.Platform
}

/** Unpacks the files and folders that are wanted into a folder, in the place of files of the same names. */
export async function readZip(path: string, folder: string, { isWanted, linksWithin, signal, platform = process.platform }: ReadOptions): Promise<void> {
  const archive = await open(path, 'r')
  try {
    const links: UnpackedLink[] = []
    const entries = (await readDirectory(archive, platform)).filter(({ name }) => isWanted(name))
    await mkdir(folder, { recursive: true, mode: 0o700 })
    // A small archive may unpack to more than the disk holds.
    await ensureRoom(folder, entries.reduce((sum, { size }) => sum + size, 0))
    const names = keepApart(entries.map(({ name }) => name), platform)
    for (const [index, entry] of entries.entries()) {
      const target = placeOf(folder, names[index]!, platform)
      if (entry.name.endsWith('/')) {
        // Some archivers also list the root folder itself, for which there is no target.
        if (target)
          await mkdir(target, { recursive: true, mode: 0o700 })
        continue
      }
      if (!target)
        throw new Error(`The archive holds a file that cannot be unpacked: ${entry.name}`)
      await mkdir(dirname(target), { recursive: true, mode: 0o700 })
      await rm(target, { force: true })
      await unpackFile(path, archive, entry, target, signal)
      const within = isLink(entry.mode) ? linksWithin?.(entry.name) : undefined
      if (within)
        links.push({ name: entry.name, path: target, within })
    }
    await makeLinks(links, name => placeOf(folder, name, platform))
  }
  finally {
    await archive.close()
  }
}

async function unpackFile(path: string, archive: FileHandle, entry: ZipEntry, target: string, signal?: AbortSignal): Promise<void> {
  const { mode, method, crc, packedSize, size } = entry
  const begin = await findContent(archive, entry)
  const packed = packedSize ? createReadStream(path, { start: begin, end: begin + packedSize - 1, highWaterMark: 1 << 18 }) : Readable.from([])
  let [found, length] = [0, 0]
  const measure = new Transform({
    transform(bytes: Buffer, _, done) {
      found = crc32(bytes, found)
      length += bytes.length
      // A file that is larger than its entry says could fill the disk.
      done(length > size ? damaged() : null, bytes)
    },
  })
  const unpack = method === DEFLATED ? createInflateRaw() : new PassThrough()
  // Of the stored rights, only the owner's right to start the file is restored.
  await pipeline(packed, unpack, measure, createWriteStream(target, { flags: 'wx', mode: 0o600 | mode & 0o100 }), { signal }).catch(
    (error: NodeJS.ErrnoException) => {
      throw error.code?.startsWith('Z_') ? damaged() : error
    },
  )
  if (found !== crc || length !== size)
    throw damaged()
}
