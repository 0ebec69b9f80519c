import type { FileHandle } from 'node:fs/promises'
import { createReadStream, createWriteStream } from 'node:fs'
import { mkdir, open, readdir, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { PassThrough, Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { crc32, createDeflateRaw, createInflateRaw, deflateRawSync } from 'node:zlib'
import { ensureRoom } from './files.ts'

/**
 * ZIP archives of any size, written to and read from disk piece by piece. The tools of the systems are missing
 * on some machines and end at 2 GB on others.
 */
export interface ZipSource { name: string, path: string }

interface ZipEntry { name: string, method: number, crc: number, packedSize: number, size: number, offset: number }

const [FILE, DIRECTORY, END, LARGE_END, LARGE_END_LOCATOR] = [0x04034B50, 0x02014B50, 0x06054B50, 0x06064B50, 0x07064B50]
const MAX_32 = 0xFFFFFFFF
const MAX_16 = 0xFFFF
/** Names are UTF-8. */
const FLAGS = 0x0800
const VERSION = 45
const [STORED, DEFLATED] = [0, 8]
/** 1 January 1980, the first day that the format knows. */
const DATE = 0x21

function record(...fields: [size: 2 | 4 | 8, value: number][]): Buffer {
  const bytes = Buffer.alloc(fields.reduce((sum, [size]) => sum + size, 0))
  let offset = 0
  for (const [size, value] of fields) {
    if (size === 8)
      bytes.writeBigUInt64LE(BigInt(value), offset)
    else
      bytes.writeUIntLE(value, offset, size)
    offset += size
  }
  return bytes
}

/** Sizes and places beyond 4 GB stand in a field of their own. */
function largeField(values: number[]): Buffer {
  return values.length ? record([2, 1], [2, values.length * 8], ...values.map((value): [8, number] => [8, value])) : Buffer.alloc(0)
}

function fileHeader({ name, method, crc, packedSize, size }: ZipEntry, isLarge: boolean): Buffer {
  const extra = largeField(isLarge ? [size, packedSize] : [])
  const bytes = Buffer.from(name)
  const shown = (value: number) => isLarge ? MAX_32 : value
  return Buffer.concat([record([4, FILE], [2, VERSION], [2, FLAGS], [2, method], [2, 0], [2, DATE], [4, crc], [4, shown(packedSize)], [4, shown(size)], [2, bytes.length], [2, extra.length]), bytes, extra])
}

function directoryRecord({ name, method, crc, packedSize, size, offset }: ZipEntry): Buffer {
  const extra = largeField([size, packedSize, offset].filter(value => value >= MAX_32))
  const bytes = Buffer.from(name)
  const shown = (value: number) => Math.min(value, MAX_32)
  const content = record([4, DIRECTORY], [2, VERSION], [2, VERSION], [2, FLAGS], [2, method], [2, 0], [2, DATE], [4, crc], [4, shown(packedSize)], [4, shown(size)])
  const place = record([2, bytes.length], [2, extra.length], [2, 0], [2, 0], [2, 0], [4, 0], [4, shown(offset)])
  return Buffer.concat([content, place, bytes, extra])
}

function endRecords(count: number, offset: number, size: number): Buffer {
  const end = record([4, END], [2, 0], [2, 0], [2, Math.min(count, MAX_16)], [2, Math.min(count, MAX_16)], [4, Math.min(size, MAX_32)], [4, Math.min(offset, MAX_32)], [2, 0])
  if (count < MAX_16 && offset + size < MAX_32)
    return end
  const large = record([4, LARGE_END], [8, 44], [2, VERSION], [2, VERSION], [4, 0], [4, 0], [8, count], [8, count], [8, size], [8, offset])
  return Buffer.concat([large, record([4, LARGE_END_LOCATOR], [4, 0], [8, offset + size], [4, 1]), end])
}

/** The files below a folder. Their names in the archive begin with the prefix. */
export async function* listFiles(folder: string, prefix: string, signal: AbortSignal): AsyncGenerator<ZipSource> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    signal.throwIfAborted()
    const [path, name] = [join(folder, entry.name), prefix + entry.name]
    if (entry.isDirectory())
      yield* listFiles(path, `${name}/`, signal)
    else if (entry.isFile())
      yield { name, path }
  }
}

/** A file that was deleted since its folder was read costs nobody the archive. */
async function openUnlessGone(path: string): Promise<FileHandle | undefined> {
  return open(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT')
      throw error
    return undefined
  })
}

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
export async function writeZip(target: string, sources: Iterable<ZipSource> | AsyncIterable<ZipSource>, signal: AbortSignal): Promise<void> {
  const archive = await open(target, 'w')
  try {
    const entries: ZipEntry[] = []
    let position = 0
    const write = async (bytes: Uint8Array) => {
      for (let written = 0; written < bytes.length;)
        written += (await archive.write(bytes, written, bytes.length - written, position + written)).bytesWritten
      position += bytes.length
    }
    for await (const { name, path } of sources) {
      const file = await openUnlessGone(path)
      if (!file)
        continue
      try {
        const { size } = await file.stat()
        const isPacked = await isWorthPacking(file, size)
        const entry: ZipEntry = { name, method: isPacked ? DEFLATED : STORED, crc: 0, packedSize: 0, size: 0, offset: position }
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
        await pipeline(file.createReadStream({ highWaterMark: 1 << 18 }), measure, isPacked ? createDeflateRaw({ level: 4 }) : new PassThrough(), async (packed: AsyncIterable<Uint8Array>) => {
          for await (const bytes of packed)
            await write(bytes)
        }, { signal })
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

const damaged = () => new Error('The archive is damaged or no ZIP file')

async function readAt(archive: FileHandle, offset: number, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length)
  const { bytesRead } = await archive.read(bytes, 0, length, offset)
  if (bytesRead < length)
    throw damaged()
  return bytes
}

async function readDirectory(archive: FileHandle): Promise<ZipEntry[]> {
  const { size } = await archive.stat()
  const tailLength = Math.min(size, 22 + MAX_16)
  const tail = await readAt(archive, size - tailLength, tailLength)
  const at = tail.lastIndexOf(record([4, END]))
  if (at < 0 || at + 22 > tail.length)
    throw damaged()
  let [count, length, offset] = [tail.readUInt16LE(at + 10), tail.readUInt32LE(at + 12), tail.readUInt32LE(at + 16)]
  if (at >= 20 && tail.readUInt32LE(at - 20) === LARGE_END_LOCATOR) {
    const end = await readAt(archive, Number(tail.readBigUInt64LE(at - 12)), 56)
    ;[count, length, offset] = [32, 40, 48].map(place => Number(end.readBigUInt64LE(place))) as [number, number, number]
  }
  if (offset + length > size)
    throw damaged()

  const directory = await readAt(archive, offset, length)
  const entries: ZipEntry[] = []
  for (let place = 0; entries.length < count;) {
    if (place + 46 > length || directory.readUInt32LE(place) !== DIRECTORY)
      throw damaged()
    if (directory.readUInt16LE(place + 8) & 1)
      throw new Error('The archive is encrypted')
    const [nameLength, extraLength, commentLength] = [28, 30, 32].map(field => directory.readUInt16LE(place + field)) as [number, number, number]
    const extraPlace = place + 46 + nameLength
    const entry: ZipEntry = {
      name: directory.toString('utf8', place + 46, extraPlace).replaceAll('\\', '/'),
      method: directory.readUInt16LE(place + 10),
      crc: directory.readUInt32LE(place + 16),
      packedSize: directory.readUInt32LE(place + 20),
      size: directory.readUInt32LE(place + 24),
      offset: directory.readUInt32LE(place + 42),
    }
    readLargeField(directory.subarray(extraPlace, extraPlace + extraLength), entry)
    entries.push(entry)
    place = extraPlace + extraLength + commentLength
  }
  return entries
}

function readLargeField(extra: Buffer, entry: ZipEntry): void {
  for (let place = 0; place + 4 <= extra.length; place += 4 + extra.readUInt16LE(place + 2)) {
    if (extra.readUInt16LE(place) !== 1)
      continue
    let value = place + 4
    for (const field of ['size', 'packedSize', 'offset'] as const) {
      if (entry[field] !== MAX_32)
        continue
      entry[field] = Number(extra.readBigUInt64LE(value))
      value += 8
    }
  }
}

/** Where an entry belongs below the folder. Nothing may leave it. */
function placeOf(folder: string, name: string): string {
  const segments = name.split('/')
  if (segments.some(segment => !segment || segment === '.' || segment === '..' || /[\0:]/.test(segment)))
    throw new Error(`The archive holds a file that cannot be unpacked: ${name}`)
  return join(folder, ...segments)
}

/** Unpacks the files that are wanted into a folder, in the place of those of the same names. Links and the like become plain files. */
export async function readZip(path: string, folder: string, { isWanted, signal }: { isWanted: (name: string) => boolean, signal?: AbortSignal }): Promise<void> {
  const archive = await open(path, 'r')
  try {
    const files = (await readDirectory(archive)).filter(({ name }) => !name.endsWith('/') && isWanted(name))
    await mkdir(folder, { recursive: true, mode: 0o700 })
    // A small archive may unpack to more than the disk holds.
    await ensureRoom(folder, files.reduce((sum, { size }) => sum + size, 0))
    for (const { name, method, crc, packedSize, size, offset } of files) {
      const target = placeOf(folder, name)
      const header = await readAt(archive, offset, 30)
      if (header.readUInt32LE(0) !== FILE || (method !== DEFLATED && method !== STORED))
        throw damaged()
      const begin = offset + 30 + header.readUInt16LE(26) + header.readUInt16LE(28)
      const packed = packedSize ? createReadStream(path, { start: begin, end: begin + packedSize - 1, highWaterMark: 1 << 18 }) : Readable.from([])
      let [found, length] = [0, 0]
      const measure = new Transform({
        transform(bytes: Buffer, _, done) {
          found = crc32(bytes, found)
          length += bytes.length
          // What says less than it holds could fill the disk.
          done(length > size ? damaged() : null, bytes)
        },
      })
      await mkdir(dirname(target), { recursive: true, mode: 0o700 })
      await rm(target, { force: true })
      const unpack = method === DEFLATED ? createInflateRaw() : new PassThrough()
      await pipeline(packed, unpack, measure, createWriteStream(target, { flags: 'wx', mode: 0o600 }), { signal }).catch((error: NodeJS.ErrnoException) => {
        throw error.code?.startsWith('Z_') ? damaged() : error
      })
      if (found !== crc || length !== size)
        throw damaged()
    }
  }
  finally {
    await archive.close()
  }
}
