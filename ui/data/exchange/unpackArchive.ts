import { readZipEntries, unpackEntry } from '../files/zipEntries.ts'

export type ArchiveFiles = Record<string, Uint8Array<ArrayBuffer>>

/** Unpacked in memory: what is larger than this and was packed this tightly is no archive of ours. */
const UNPACKED_LIMIT = 400 * 1024 * 1024
const PACKING_LIMIT = 50

/** All files of an archive, or none. */
export async function unpackArchive(archive: Blob): Promise<ArchiveFiles> {
  const entries = await readZipEntries(archive)
  const size = entries.reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0)
  if (size > UNPACKED_LIMIT && size > archive.size * PACKING_LIMIT)
    throw new Error('The archive unpacks to far more than it should')
  const files: ArchiveFiles = {}
  for (const entry of entries)
    files[entry.filename] = await unpackEntry(entry)
  return files
}
