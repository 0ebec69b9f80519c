import { open } from 'node:fs/promises'

/** Lists, such as the words that a model knows, are left out. */
export type GGUFHeader = Record<string, string | number | boolean>

const CHUNK_BYTES = 1 << 20
/** All texts together; the longest are templates for chats. Anything beyond is damage, or made to fill the memory. */
const MOST_TEXT = 1 << 26
/** Models have some dozens. */
const MOST_KEYS = 1 << 16

const TEXT = 8
const LIST = 9
/** By the number of the type. */
const NUMBERS: Record<number, { size: number, read: (bytes: Buffer) => number | boolean }> = {
  0: { size: 1, read: bytes => bytes.readUInt8() },
  1: { size: 1, read: bytes => bytes.readInt8() },
  2: { size: 2, read: bytes => bytes.readUInt16LE() },
  3: { size: 2, read: bytes => bytes.readInt16LE() },
  4: { size: 4, read: bytes => bytes.readUInt32LE() },
  5: { size: 4, read: bytes => bytes.readInt32LE() },
  6: { size: 4, read: bytes => bytes.readFloatLE() },
  7: { size: 1, read: bytes => bytes.readUInt8() !== 0 },
  10: { size: 8, read: bytes => Number(bytes.readBigUInt64LE()) },
  11: { size: 8, read: bytes => Number(bytes.readBigInt64LE()) },
  12: { size: 8, read: bytes => bytes.readDoubleLE() },
}
const damaged = () => new Error('The file is damaged')

/** What a model's file says of itself, up to the key with which the reader has enough. */
export async function readGGUFHeader(path: string, hasEnough: (header: GGUFHeader, key: string) => boolean = () => false): Promise<GGUFHeader> {
  await using file = await open(path)
  let bytes = Buffer.alloc(0)
  /** Position of the next byte, within `bytes` or beyond their end. */
  let at = 0
  let fileOffset = 0
  let textLength = 0

  async function take(size: number): Promise<Buffer> {
    if (at + size > bytes.length) {
      fileOffset += at
      const next = Buffer.alloc(Math.max(size, CHUNK_BYTES))
      const { bytesRead } = await file.read(next, 0, next.length, fileOffset)
      if (bytesRead < size)
        throw damaged()
      bytes = next.subarray(0, bytesRead)
      at = 0
    }
    at += size
    return bytes.subarray(at - size, at)
  }
  const takeType = async () => (await take(4)).readUInt32LE()
  const takeCount = async () => Number((await take(8)).readBigUInt64LE())
  async function takeText(): Promise<string> {
    const length = await takeCount()
    textLength += length
    if (textLength > MOST_TEXT)
      throw damaged()
    return (await take(length)).toString('utf8')
  }
  async function skipList(): Promise<void> {
    const type = await takeType()
    const length = await takeCount()
    const size = NUMBERS[type]?.size
    if (size !== undefined) {
      at += size * length
      return
    }
    if (type !== TEXT)
      throw damaged()
    for (let index = 0; index < length; index++) {
      // Skips words without an `await` for each, since a model may know some hundred thousand. The upper half of their length is always empty.
      if (at + 8 <= bytes.length) {
        at += 8 + bytes.readUInt32LE(at)
        continue
      }
      const size = await takeCount()
      at += size
    }
  }

  const start = await take(24)
  if (start.toString('latin1', 0, 4) !== 'GGUF' || ![2, 3].includes(start.readUInt32LE(4)))
    throw new Error('This is not a GGUF file')
  const count = Number(start.readBigUInt64LE(16))
  if (count > MOST_KEYS)
    throw damaged()
  const header: GGUFHeader = {}
  for (let index = 0; index < count; index++) {
    const key = await takeText()
    if (hasEnough(header, key))
      break
    const type = await takeType()
    const number = NUMBERS[type]
    if (number)
      header[key] = number.read(await take(number.size))
    else if (type === TEXT)
      header[key] = await takeText()
    else if (type === LIST)
      await skipList()
    else
      throw damaged()
  }
  return header
}
