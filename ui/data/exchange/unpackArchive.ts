import { unzipSync } from 'fflate'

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

const END = 0x06054B50
const END_LENGTH = 22
const ENTRY = 0x02014B50
const ENTRY_LENGTH = 46

/** What the archive's own list says of its files. */
function readChecksums(bytes: Uint8Array): Map<string, number> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const checksums = new Map<string, number>()
  let end = bytes.length - END_LENGTH
  while (end > 0 && view.getUint32(end, true) !== END)
    end--
  if (end < 0)
    return checksums
  let place = view.getUint32(end + 16, true)
  while (place + ENTRY_LENGTH < end && view.getUint32(place, true) === ENTRY) {
    const [nameLength, extraLength, commentLength] = [28, 30, 32].map(offset => view.getUint16(place + offset, true)) as [number, number, number]
    const name = new TextDecoder().decode(bytes.subarray(place + ENTRY_LENGTH, place + ENTRY_LENGTH + nameLength))
    checksums.set(name, view.getUint32(place + 16, true))
    place += ENTRY_LENGTH + nameLength + extraLength + commentLength
  }
  return checksums
}

/** All files of an archive, or none: the library itself does not notice when one of them has changed on its way. */
export function unpackArchive(bytes: Uint8Array): ArchiveFiles {
  const files = unzipSync(bytes) as ArchiveFiles
  for (const [name, checksum] of readChecksums(bytes)) {
    if (files[name] && checksumOf(files[name]) !== checksum)
      throw new Error(`Damaged file in the archive: ${name}`)
  }
  return files
}
