import { checksumOf } from '#ui/data/exchange/unpackArchive.ts'
import { findZipDirectory, readZipRecords, ZIP_TAIL } from '#ui/data/exchange/zipRecords.ts'

export interface ZipEntry {
  /** As its name can be read, the likeliest first: no archive tells in which letters it was written. */
  paths: string[]
  size: number
  read: () => Promise<Blob>
}

const LOCAL_LENGTH = 30
/** Stands where a number did not fit: the archive or one of its files has more than 4 GB. */
const TOO_LARGE = 0xFFFFFFFF

/** Windows writes names in the letters of DOS as long as these have them all, which depends on the system's language. */
const OTHER_LETTERS = ['ibm866', 'shift_jis', 'gb18030', 'big5', 'euc-kr']
const DOS_LETTERS = 'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00AD±‗¾¶§÷¸°¨·¹³²■\u00A0'

function decode(bytes: Uint8Array, letters: string): string[] {
  try {
    return [new TextDecoder(letters, { fatal: true }).decode(bytes)]
  }
  catch {
    return []
  }
}

function decodeName(bytes: Uint8Array): string[] {
  const western = () => Array.from(bytes, byte => byte < 128 ? String.fromCharCode(byte) : DOS_LETTERS[byte - 128]).join('')
  const [name] = decode(bytes, 'utf-8')
  return name === undefined ? [western(), ...OTHER_LETTERS.flatMap(letters => decode(bytes, letters))] : [name]
}

const viewOf = async (part: Blob) => new DataView(await part.arrayBuffer())
const damaged = () => new Error('Damaged archive')

/** The unpacked file. It never grows beyond the size that the archive tells. */
async function unpack(packed: Blob, isPlain: boolean, size: number, checksum: number): Promise<Blob> {
  const stream = isPlain ? packed.stream() : packed.stream().pipeThrough(new DecompressionStream('deflate-raw'))
  const parts: Uint8Array<ArrayBuffer>[] = []
  let length = 0
  let sum = 0
  // Safari cannot loop over a stream.
  await stream.pipeTo(new WritableStream({
    write(part: Uint8Array<ArrayBuffer>) {
      length += part.length
      if (length > size)
        throw damaged()
      sum = checksumOf(part, sum)
      parts.push(part)
    },
  }))
  if (length !== size || sum !== checksum)
    throw damaged()
  return new Blob(parts)
}

/** What lies in an archive of any size. Its files are read one by one, so they need not fit into memory together. */
export async function readZipDirectory(archive: Blob): Promise<ZipEntry[]> {
  const directory = findZipDirectory(await viewOf(archive.slice(Math.max(0, archive.size - ZIP_TAIL))))
  if (!directory)
    throw damaged()
  const { start, length } = directory
  if (start === TOO_LARGE)
    throw new RangeError('Archive of more than 4 GB')
  return readZipRecords(await viewOf(archive.slice(start, start + length))).map(({ name, isPlain, checksum, packedSize, size, offset }): ZipEntry => ({
    paths: decodeName(name),
    size,
    async read() {
      const local = await viewOf(archive.slice(offset, offset + LOCAL_LENGTH))
      const begin = offset + LOCAL_LENGTH + local.getUint16(26, true) + local.getUint16(28, true)
      return unpack(archive.slice(begin, begin + packedSize), isPlain, size, checksum)
    },
  })).toArray()
}
