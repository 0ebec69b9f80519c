const END = 0x06054B50
const END_LENGTH = 22
const RECORD = 0x02014B50
const RECORD_LENGTH = 46
const MAX_COMMENT = 0xFFFF

/** The end of an archive of which the directory's place can be read, whatever comment follows it. */
export const ZIP_TAIL = END_LENGTH + MAX_COMMENT

/** Where the archive's own list of its files lies; nothing for what is no archive. */
export function findZipDirectory(tail: DataView): { start: number, length: number } | undefined {
  let end = tail.byteLength - END_LENGTH
  while (end >= 0 && tail.getUint32(end, true) !== END)
    end--
  return end < 0 ? undefined : { start: tail.getUint32(end + 16, true), length: tail.getUint32(end + 12, true) }
}

/** What the list says of each file. */
export interface ZipRecord {
  name: Uint8Array
  isPlain: boolean
  checksum: number
  packedSize: number
  size: number
  offset: number
}

export function* readZipRecords(directory: DataView, start = 0): Generator<ZipRecord> {
  for (let place = start; place + RECORD_LENGTH <= directory.byteLength && directory.getUint32(place, true) === RECORD;) {
    const short = (offset: number) => directory.getUint16(place + offset, true)
    const long = (offset: number) => directory.getUint32(place + offset, true)
    const nameLength = short(28)
    const next = place + RECORD_LENGTH + nameLength + short(30) + short(32)
    yield {
      name: new Uint8Array(directory.buffer, directory.byteOffset + place + RECORD_LENGTH, nameLength),
      isPlain: short(10) === 0,
      checksum: long(16),
      packedSize: long(20),
      size: long(24),
      offset: long(42),
    }
    place = next
  }
}
