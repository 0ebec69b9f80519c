import type { FileEntry } from '@zip.js/zip.js'
import { zipSync } from 'fflate'
import { readZipEntries, unpackEntry } from '#ui/data/files/zipEntries.ts'
import { UnreadableFile } from './unreadableFile.ts'

export type ArchiveFiles = Record<string, Uint8Array<ArrayBuffer>>

/** A few kilobytes can unpack to more than any machine holds. */
const MAX_UNPACKED = 400 * 1024 * 1024

/** Stored as it is, Deflate and Deflate64. Some packers offer others, which hardly anybody reads. */
const METHODS = [0, 8, 9]

/** Some packers write names in an old encoding without saying which. All names together tell it best. */
async function decodeNames(entries: FileEntry[]): Promise<string[]> {
  const isOld = ({ filenameUTF8, rawFilename }: FileEntry) => !filenameUTF8 && rawFilename.some(byte => byte > 0x7F)
  const old = entries.filter(isOld).flatMap(({ rawFilename }) => [...rawFilename, 0x0A])
  // Loaded only when needed: the tables of old encodings are large.
  const decoder = old.length > 0 ? (await import('#shared/web/encodingOf.ts')).decoderFor(Uint8Array.from(old)) : undefined
  // As Windows letters these bytes would be quotation marks and dashes: the name is from DOS, and the package reads it right.
  const isDos = ({ rawFilename }: FileEntry) =>
    decoder instanceof TextDecoder && decoder.encoding === 'windows-1252' && rawFilename.some(byte => byte > 0x7F && byte < 0xA0)
  return entries.map(entry => isOld(entry) && !isDos(entry) ? decoder!.decode(entry.rawFilename) : entry.filename)
}

/** The wanted files of an archive, in its order. */
export async function unpack(bytes: Uint8Array, isWanted: (path: string) => boolean = () => true): Promise<ArchiveFiles> {
  const files: ArchiveFiles = {}
  try {
    const entries = await readZipEntries(bytes)
    // Some Windows programs call the parts of a workbook "xl\workbook.xml".
    const names = (await decodeNames(entries)).map(name => name.replaceAll('\\', '/'))
    const wanted = new Map(entries.flatMap((entry, index) => isWanted(names[index]!) ? [[names[index]!, entry]] : []))
    if (wanted.values().some(({ encrypted }) => encrypted))
      throw new UnreadableFile('protected')
    if (wanted.values().some(({ compressionMethod }) => !METHODS.includes(compressionMethod)))
      throw new UnreadableFile('unknownFormat')
    if (wanted.values().reduce((sum, { uncompressedSize }) => sum + uncompressedSize, 0) > MAX_UNPACKED)
      throw new UnreadableFile('unpacksTooLarge')
    for (const [name, entry] of wanted)
      files[name] = await unpackEntry(entry)
    return files
  }
  catch (error) {
    throw error instanceof UnreadableFile ? error : new UnreadableFile('damaged', { cause: error })
  }
}

/** An uncompressed archive whose sizes are true, for packages that unpack by themselves. */
export const packPlainly = (files: ArchiveFiles): Uint8Array<ArrayBuffer> => zipSync(files, { level: 0 }) as Uint8Array<ArrayBuffer>
