const latin = new TextDecoder('latin1')

function join(parts: readonly Uint8Array[]): Uint8Array {
  const joined = new Uint8Array(parts.reduce((sum, part) => sum + part.length, 0))
  let length = 0
  for (const part of parts) {
    joined.set(part, length)
    length += part.length
  }
  return joined
}

/** Where the next part of a JPEG begins. Some programs write wrong lengths, or several 0xFF before a part's mark. */
function findPart(bytes: Uint8Array, from: number): number {
  let place = bytes.indexOf(0xFF, from)
  while (place >= 0 && (bytes[place + 1] === 0 || bytes[place + 1] === 0xFF))
    place = bytes.indexOf(0xFF, place + 1)
  return place < 0 ? bytes.length : place
}

/** The place behind the end of the picture. Phones put further pictures there, which say again where they were taken. */
function findPictureEnd(bytes: Uint8Array, from: number): number {
  let place = bytes.indexOf(0xFF, from)
  while (place >= 0 && bytes[place + 1] !== 0xD9)
    place = bytes.indexOf(0xFF, place + 1)
  return place < 0 ? bytes.length : place + 2
}

/** The mark of the part that holds the picture itself. */
const PICTURE_BEGINS = 0xDA

/** Whether a part says how the picture is drawn: all up to the density of its points, and the colours for print and for screens. */
function isNeeded(mark: number, part: Uint8Array): boolean {
  return mark <= 0xE0 || mark === 0xEE || (mark === 0xE2 && latin.decode(part.subarray(4, 15)) === 'ICC_PROFILE')
}

/** The parts that the picture needs. Nothing when the file ends before the picture. */
function partsOfJpeg(bytes: Uint8Array): Uint8Array[] | undefined {
  const parts = [bytes.subarray(0, 2)]
  let place = findPart(bytes, 2)
  while (place + 4 <= bytes.length) {
    const mark = bytes[place + 1]!
    if (mark === PICTURE_BEGINS)
      return [...parts, bytes.subarray(place, findPictureEnd(bytes, place))]
    const end = place + 2 + bytes[place + 2]! * 256 + bytes[place + 3]!
    const part = bytes.subarray(place, end)
    if (isNeeded(mark, part))
      parts.push(part)
    place = findPart(bytes, end)
  }
  return undefined
}

/** The names of parts that say how a PNG is drawn. Those that no reader may leave out begin with a capital. */
const NEEDED_IN_PNG = /^(?:[A-Z]|tRNS|gAMA|cHRM|sRGB|iCCP|cICP|sBIT)/

/** The parts that the picture needs. Nothing when the file has no end; behind the end may lie what was cut off a screenshot. */
function partsOfPng(bytes: Uint8Array): Uint8Array[] | undefined {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length)
  const parts = [bytes.subarray(0, 8)]
  let place = 8
  while (place + 12 <= bytes.length) {
    const end = place + 12 + view.getUint32(place)
    const name = latin.decode(bytes.subarray(place + 4, place + 8))
    if (NEEDED_IN_PNG.test(name))
      parts.push(bytes.subarray(place, end))
    if (name === 'IEND')
      return parts
    place = end
  }
  return undefined
}

/** The same picture, point by point, without the notes in its file: where and when it was taken, by whom, and with what. */
export function withoutPictureNotes(bytes: Uint8Array): Uint8Array {
  const isJpeg = bytes[0] === 0xFF && bytes[1] === 0xD8
  const parts = isJpeg ? partsOfJpeg(bytes) : latin.decode(bytes.subarray(1, 4)) === 'PNG' ? partsOfPng(bytes) : undefined
  return parts ? join(parts) : bytes
}
