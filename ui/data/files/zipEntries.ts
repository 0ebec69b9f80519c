import type { FileEntry } from '@zip.js/zip.js'

/** The files of an archive. Each is unpacked when it is asked for, and refused when it has changed on its way or is larger than the archive says. */
export async function readZipEntries(archive: Blob | Uint8Array): Promise<FileEntry[]> {
  // Loaded only when an archive is opened.
  const { BlobReader, Uint8ArrayReader, ZipReader } = await import('@zip.js/zip.js')
  const reader = archive instanceof Blob ? new BlobReader(archive) : new Uint8ArrayReader(archive)
  // A stricter reader refuses archives that were written piece by piece, as this program writes them.
  const entries = await new ZipReader(reader, { strictness: 'tolerant', checkSignature: true, useWebWorkers: false }).getEntries()
  return entries.filter(entry => !entry.directory)
}

export async function unpackEntry(entry: FileEntry): Promise<Uint8Array<ArrayBuffer>> {
  const { Uint8ArrayWriter } = await import('@zip.js/zip.js')
  return entry.getData(new Uint8ArrayWriter())
}
