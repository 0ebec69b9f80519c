import { checksumOf } from '#ui/data/exchange/unpackArchive.ts'

export interface ZipEntry {
  path: string
  size: number
  read: () => Promise<Blob>
}

const END = 0x06054B50
const END_LENGTH = 22
const MAX_COMMENT = 0xFFFF
const ENTRY = 0x02014B50
const ENTRY_LENGTH = 46
const LOCAL_LENGTH = 30
/** Stands where a number did not fit: the archive or one of its files has more than 4 GB. */
const TOO_LARGE = 0xFFFFFFFF

/** Windows writes names in the letters of DOS as long as these have them all. */
const DOS_LETTERS = 'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00AD±‗¾¶§÷¸°¨·¹³²■\u00A0'

function decodeName(bytes: Uint8Array): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
  }
  catch {
    return Array.from(bytes, byte => byte < 128 ? String.fromCharCode(byte) : DOS_LETTERS[byte - 128]).join('')
  }
}

const viewOf = async (part: Blob) => new DataView(await part.arrayBuffer())
const damaged = () => new Error('Damaged archive')

/** The unpacked file. It never grows beyond the size that the archive tells. */
async function unpack(packed: Blob, isPlain: boolean, size: number, checksum: number): Promise<Blob> {
  const stream = isPlain ? packed.stream() : packed.stream().pipeThrough(new DecompressionStream('deflate-raw'))
  const parts: Uint8Array<ArrayBuffer>[] = []
  let length = 0
  let sum = 0
  for await (const part of stream as unknown as AsyncIterable<Uint8Array<ArrayBuffer>>) {
    length += part.length
    if (length > size)
      throw damaged()
    sum = checksumOf(part, sum)
    parts.push(part)
  }
  if (length !== size || sum !== checksum)
    throw damaged()
  return new Blob(parts)
}

/** What lies in an archive of any size. Its files are read one by one, so they need not fit into memory together. */
export async function readZipDirectory(archive: Blob): Promise<ZipEntry[]> {
  const tailStart = Math.max(0, archive.size - END_LENGTH - MAX_COMMENT)
  const tail = await viewOf(archive.slice(tailStart))
  let end = tail.byteLength - END_LENGTH
  while (end >= 0 && tail.getUint32(end, true) !== END)
    end--
  if (end < 0)
    throw damaged()
  const [length, start] = [tail.getUint32(end + 12, true), tail.getUint32(end + 16, true)]
  if (start === TOO_LARGE)
    throw new RangeError('Archive of more than 4 GB')

  const directory = await viewOf(archive.slice(start, start + length))
  const entries: ZipEntry[] = []
  let place = 0
  while (place + ENTRY_LENGTH <= directory.byteLength && directory.getUint32(place, true) === ENTRY) {
    const at = place
    const [nameLength, extraLength, commentLength] = [28, 30, 32].map(offset => directory.getUint16(at + offset, true)) as [number, number, number]
    const [checksum, packedSize, size, offset] = [16, 20, 24, 42].map(offset => directory.getUint32(at + offset, true)) as [number, number, number, number]
    const method = directory.getUint16(at + 10, true)
    entries.push({
      path: decodeName(new Uint8Array(directory.buffer, at + ENTRY_LENGTH, nameLength)),
      size,
      async read() {
        const local = await viewOf(archive.slice(offset, offset + LOCAL_LENGTH))
        const begin = offset + LOCAL_LENGTH + local.getUint16(26, true) + local.getUint16(28, true)
        return unpack(archive.slice(begin, begin + packedSize), method === 0, size, checksum)
      },
    })
    place += ENTRY_LENGTH + nameLength + extraLength + commentLength
  }
  return entries
}
