import { unzipSync } from 'fflate'
import { limitUnpacking } from './limitUnpacking.ts'
import { findZipDirectory, readZipRecords } from './zipRecords.ts'

export type ArchiveFiles = Record<string, Uint8Array<ArrayBuffer>>

const CHECKSUMS = Uint32Array.from({ length: 256 }, (_, byte) => {
  let sum = byte
  for (let bit = 0; bit < 8; bit++)
    sum = sum & 1 ? 0xEDB88320 ^ sum >>> 1 : sum >>> 1
  return sum
})

/** Goes on from the sum of what stood before. */
export function checksumOf(bytes: Uint8Array, before = 0): number {
  let sum = ~before
  for (const byte of bytes)
    sum = CHECKSUMS[(sum ^ byte) & 255]! ^ sum >>> 8
  return ~sum >>> 0
}

/** What the archive's own list says of its files. */
function readChecksums(bytes: Uint8Array): Map<string, number> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const directory = findZipDirectory(view)
  return new Map(directory ? readZipRecords(view, directory.start).map(({ name, checksum }) => [new TextDecoder().decode(name), checksum]) : [])
}

/** All files of an archive, or none: the library itself does not notice when one of them has changed on its way. */
export function unpackArchive(bytes: Uint8Array): ArchiveFiles {
  const files = unzipSync(bytes, { filter: limitUnpacking(bytes.length) }) as ArchiveFiles
  for (const [name, checksum] of readChecksums(bytes)) {
    if (files[name] && checksumOf(files[name]) !== checksum)
      throw new Error(`Damaged file in the archive: ${name}`)
  }
  return files
}
