import { readZipEntries, unpackEntry } from '#ui/data/files/zipEntries.ts'
import { limitUnpacking } from './limitUnpacking.ts'

export type ArchiveFiles = Record<string, Uint8Array<ArrayBuffer>>

/** All files of an archive, or none. */
export async function unpackArchive(bytes: Uint8Array): Promise<ArchiveFiles> {
  const entries = await readZipEntries(bytes)
  const isWithinLimit = limitUnpacking(bytes.length)
  entries.forEach(({ uncompressedSize }) => isWithinLimit({ originalSize: uncompressedSize }))
  const files: ArchiveFiles = {}
  for (const entry of entries)
    files[entry.filename] = await unpackEntry(entry)
  return files
}
