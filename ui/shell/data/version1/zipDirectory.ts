import { createTextDecoder } from '#shared/web/textDecoder.ts'
import { readZipEntries } from '#ui/data/files/zipEntries.ts'

export interface ZipEntry {
  /** The path in each likely encoding, the likeliest first: archives do not name theirs. */
  paths: string[]
  size: number
  read: () => Promise<Blob>
}

/** Windows writes names in the letters of DOS as long as these have them all, which depends on the system's language. */
const OTHER_LETTERS = ['ibm866', 'shift_jis', 'gb18030', 'big5', 'euc-kr']

function decode(bytes: Uint8Array, letters: string): string[] {
  try {
    return [new TextDecoder(letters, { fatal: true }).decode(bytes)]
  }
  catch {
    return []
  }
}

function decodeName(bytes: Uint8Array): string[] {
  const [name] = decode(bytes, 'utf-8')
  return name === undefined ? [createTextDecoder('ibm850').decode(bytes), ...OTHER_LETTERS.flatMap(letters => decode(bytes, letters))] : [name]
}

/** What lies in an archive of any size. Its files are read one by one, so they need not fit into memory together. */
export async function readZipDirectory(archive: Blob): Promise<ZipEntry[]> {
  const { BlobWriter } = await import('@zip.js/zip.js')
  return (await readZipEntries(archive)).map(entry => ({
    paths: decodeName(entry.rawFilename),
    size: entry.uncompressedSize,
    read: () => entry.getData(new BlobWriter()),
  }))
}
