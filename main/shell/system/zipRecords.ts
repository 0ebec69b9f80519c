/*
 * Builds and reads the records that surround the contents of a ZIP archive. Writing needs a file
 * header before each content, then one directory record per entry, then the end records. Reading
 * goes the other way: `readDirectory` finds the end record in the archive's tail, follows it to
 * the directory and returns the entries, and `findContent` later goes from an entry to its bytes.
 * Records that do not fit together raise the error from `damaged`.
 */
import type { FileHandle } from 'node:fs/promises'
import { isUtf8 } from 'node:buffer'
import { decodeWindowsPathSegment } from '#main/storage/storagePaths.ts'
import { createTextDecoder } from '#shared/web/textDecoder.ts'
import { isLink } from './zipLinks.ts'

/** A folder's name ends with "/". */
export interface ZipEntry { name: string, mode: number, method: number, crc: number, packedSize: number, size: number, offset: number }

/**
 * Each value opens one kind of record. Written with the lowest byte first, they all begin with the
 * letters PK.
 */
const [FILE, DIRECTORY, END, LARGE_END, LARGE_END_LOCATOR] = [0x04034B50, 0x02014B50, 0x06054B50, 0x06064B50, 0x07064B50]
export const MAX_32 = 0xFFFFFFFF
const MAX_16 = 0xFFFF
/** Names are UTF-8. */
const FLAGS = 0x0800
const VERSION = 45
export const [STORED, DEFLATED] = [0, 8]
/** The system that an archive was made on, beside the version. Only Unix tells which files can be started, and which are links. */
const UNIX = 3
/**
 * The system goes in the upper byte: 3 * 256 + 45 = 813. `readDirectory` takes the mode only from
 * entries marked as Unix, so links need the mark on Windows too.
 */
const madeBy = (mode: number) => process.platform === 'win32' && !isLink(mode) ? VERSION : UNIX << 8 | VERSION
/** 1 January 1980, the first day that the format knows. */
const DATE = 0x21

/**
 * Writes the fields one after another, lowest byte first. A value too large for its field throws,
 * so callers cap sizes and offsets before they come here.
 */
function record(...fields: [size: 2 | 4 | 8, value: number][]): Buffer {
  const bytes = Buffer.alloc(fields.reduce((sum, [size]) => sum + size, 0))
  let offset = 0
  for (const [size, value] of fields) {
    // `writeUIntLE` takes six bytes at most.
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
  // The order of the values is all that tells them apart: size, packed size, offset, as
  // `readLargeField` expects them. Two values make 4 + 16 = 20 bytes, and none make no field.
  return values.length ? record([2, 1], [2, values.length * 8], ...values.map((value): [8, number] => [8, value])) : Buffer.alloc(0)
}

/**
 * `writeZip` writes this header before the content with zeros, and again over it once the sizes
 * are known. `isLarge` must be the same both times: its field adds 20 bytes, and a longer second
 * header would overwrite the content.
 */
export function fileHeader({ name, method, crc, packedSize, size }: ZipEntry, isLarge: boolean): Buffer {
  const extra = largeField(isLarge ? [size, packedSize] : [])
  const bytes = Buffer.from(name)
  const shown = (value: number) => isLarge ? MAX_32 : value
  return Buffer.concat([
    record(
      [4, FILE],
      [2, VERSION],
      [2, FLAGS],
      [2, method],
      [2, 0],
      [2, DATE],
      [4, crc],
      [4, shown(packedSize)],
      [4, shown(size)],
      [2, bytes.length],
      [2, extra.length],
    ),
    bytes,
    extra,
  ])
}

export function directoryRecord({ name, mode, method, crc, packedSize, size, offset }: ZipEntry): Buffer {
  // A value of exactly MAX_32 also moves to the large field, because in the short one that number
  // means "look there".
  const extra = largeField([size, packedSize, offset].filter(value => value >= MAX_32))
  const bytes = Buffer.from(name)
  const shown = (value: number) => Math.min(value, MAX_32)
  const content = record(
    [4, DIRECTORY],
    [2, madeBy(mode)],
    [2, VERSION],
    [2, FLAGS],
    [2, method],
    [2, 0],
    [2, DATE],
    [4, crc],
    [4, shown(packedSize)],
    [4, shown(size)],
  )
  // The mode fills the upper half of four bytes. It is multiplied because a shift would make the
  // mode of a plain file, such as 0o100755, negative, which cannot be written.
  const place = record([2, bytes.length], [2, extra.length], [2, 0], [2, 0], [2, 0], [4, mode * 2 ** 16], [4, shown(offset)])
  return Buffer.concat([content, place, bytes, extra])
}

export function endRecords(count: number, offset: number, size: number): Buffer {
  const end = record(
    [4, END],
    [2, 0],
    [2, 0],
    [2, Math.min(count, MAX_16)],
    [2, Math.min(count, MAX_16)],
    [4, Math.min(size, MAX_32)],
    [4, Math.min(offset, MAX_32)],
    [2, 0],
  )
  if (count < MAX_16 && offset + size < MAX_32)
    return end
  // 44 counts the bytes after the first 12 of this record, which has 56. It begins right behind
  // the directory, at `offset + size`, and its locator must stand directly before the end record,
  // where `readDirectory` looks for it.
  const large = record([4, LARGE_END], [8, 44], [2, VERSION], [2, VERSION], [4, 0], [4, 0], [8, count], [8, count], [8, size], [8, offset])
  return Buffer.concat([large, record([4, LARGE_END_LOCATOR], [4, 0], [8, offset + size], [4, 1]), end])
}

export const damaged = () => new Error('The archive is damaged or no ZIP file')

async function readAt(archive: FileHandle, offset: number, length: number): Promise<Buffer> {
  const bytes = Buffer.alloc(length)
  const { bytesRead } = await archive.read(bytes, 0, length, offset)
  // The missing bytes would otherwise pass for zeros.
  if (bytesRead < length)
    throw damaged()
  return bytes
}

/** Windows writes names in the letters of DOS as long as these have them all. The archive's flag for UTF-8 says nothing: macOS writes UTF-8 without it. */
const readName = (bytes: Buffer): string => isUtf8(bytes) ? bytes.toString() : createTextDecoder('ibm850').decode(bytes)

export async function readDirectory(archive: FileHandle, platform: NodeJS.Platform): Promise<ZipEntry[]> {
  const { size } = await archive.stat()
  // The end record has 22 bytes, and a comment of up to 65,535 may follow it.
  const tailLength = Math.min(size, 22 + MAX_16)
  const tail = await readAt(archive, size - tailLength, tailLength)
  const at = tail.lastIndexOf(record([4, END]))
  if (at < 0 || at + 22 > tail.length)
    throw damaged()
  let [count, length, offset] = [tail.readUInt16LE(at + 10), tail.readUInt32LE(at + 12), tail.readUInt32LE(at + 16)]
  // The locator has 20 bytes and holds the large record's offset from its ninth on, hence `at -
  // 12`. The three numbers found there replace the short ones, which may be capped.
  if (at >= 20 && tail.readUInt32LE(at - 20) === LARGE_END_LOCATOR) {
    const end = await readAt(archive, Number(tail.readBigUInt64LE(at - 12)), 56)
    ;[count, length, offset] = [32, 40, 48].map(place => Number(end.readBigUInt64LE(place))) as [number, number, number]
  }
  // Checked before `readAt` sets aside memory for the whole length.
  if (offset + length > size)
    throw damaged()

  const directory = await readAt(archive, offset, length)
  const entries: ZipEntry[] = []
  for (let place = 0; entries.length < count;) {
    // A count that is too high ends here, since no further record begins at this place.
    if (place + 46 > length || directory.readUInt32LE(place) !== DIRECTORY)
      throw damaged()
    if (directory.readUInt16LE(place + 8) & 1)
      throw new Error('The archive is encrypted')
    const [nameLength, extraLength, commentLength] = [28, 30, 32].map(field => directory.readUInt16LE(place + field)) as [number, number, number]
    const extraPlace = place + 46 + nameLength
    const isFromUnix = directory.readUInt8(place + 5) === UNIX
    const name = readName(directory.subarray(place + 46, extraPlace))
    const entry: ZipEntry = {
      // On Unix a name may hold a backslash; some archivers of Windows put one between names.
      name: (isFromUnix && platform !== 'win32' ? name : name.replaceAll('\\', '/')).split('/').map(decodeWindowsPathSegment).join('/'),
      mode: isFromUnix ? directory.readUInt16LE(place + 40) : 0,
      method: directory.readUInt16LE(place + 10),
      crc: directory.readUInt32LE(place + 16),
      packedSize: directory.readUInt32LE(place + 20),
      size: directory.readUInt32LE(place + 24),
      offset: directory.readUInt32LE(place + 42),
    }
    // Comes after the short values are set, as they tell which numbers the large field holds.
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
      // A value that fits its short field takes no room here. With size and offset at MAX_32 and a
      // packed size of 10, the size is read at byte 4 and the offset at byte 12.
      if (entry[field] !== MAX_32)
        continue
      entry[field] = Number(extra.readBigUInt64LE(value))
      value += 8
    }
  }
}

/** Where the content of a file begins. */
export async function findContent(archive: FileHandle, { method, offset }: ZipEntry): Promise<number> {
  const header = await readAt(archive, offset, 30)
  if (header.readUInt32LE(0) !== FILE || (method !== DEFLATED && method !== STORED))
    throw damaged()
  // Both lengths come from this header, as its extra field may differ from the directory's. A name
  // of 6 bytes at offset 0 puts the content at 36, or at 56 with the large field.
  return offset + 30 + header.readUInt16LE(26) + header.readUInt16LE(28)
}
