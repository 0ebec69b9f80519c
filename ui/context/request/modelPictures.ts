import { createOrder } from '#shared/createOrder.ts'
import { drawPicture } from '../reading/drawPicture.ts'
import { HEAD_LENGTH, sniffMimeType } from '../reading/fileKind.ts'
import { readBytes } from '../reading/unreadableFile.ts'

export interface ModelPicture { image: Uint8Array, mediaType: string }

/** Formats that all vendors and the local engine read. Other pictures are converted. */
const KNOWN_TO_MODELS = ['image/png', 'image/jpeg', 'image/gif']

/** 5 MB as Base64. Some vendors refuse larger pictures, and with them each later prompt of the chat. */
const MOST_BYTES = 3_750_000

/** Until a picture is small enough. A long page's screenshot keeps its size first: its text could not be read otherwise. */
const JPEG_ATTEMPTS = [{ quality: 0.9 }, { quality: 0.7 }, { quality: 0.9, maxSide: 4096 }, { quality: 0.9, maxSide: 2048 }]

/** A camera's note on how it was held, in either order of bytes. Only viewers heed it. */
// eslint-disable-next-line no-control-regex
const IS_TURNED = /\x12\x01\x03\0\x01\0{3}[\x02-\x08]\0|\x01\x12\0\x03\0{3}\x01\0[\x02-\x08]/
/** The note stands among the first bytes. */
const NOTES_LENGTH = 70_000

const textOf = (bytes: Uint8Array, start: number, end: number) => new TextDecoder('latin1').decode(bytes.subarray(start, end))

/** A WebP picture without clear parts. */
function isOpaqueWebp(bytes: Uint8Array): boolean {
  const kind = textOf(bytes, 12, 16)
  return kind === 'VP8 ' || (kind === 'VP8X' && (bytes[20]! & 0x10) === 0)
}

async function draw(picture: Blob, isPhoto: boolean, mostBytes: number): Promise<Blob> {
  let drawn = isPhoto ? undefined : await drawPicture(picture, { type: 'image/png' })
  for (const attempt of JPEG_ATTEMPTS) {
    if (drawn && drawn.size <= mostBytes)
      break
    drawn = await drawPicture(picture, { type: 'image/jpeg', ...attempt })
  }
  return drawn!
}

/** Each prompt sends all pictures of its chat again. */
const drawnPictures = new Map<string, Blob>()
const MOST_KEPT = 100
/** A photo of 48 megapixels takes 400 MB while it is drawn. */
const oneByOne = createOrder()

async function drawOnce(bytes: Uint8Array<ArrayBuffer>, type: string, isPhoto: boolean, mostBytes: number): Promise<Blob> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)).toHex()
  const key = `${digest} ${mostBytes}`
  return oneByOne(async () => {
    const drawn = drawnPictures.get(key) ?? await draw(new Blob([bytes], { type }), isPhoto, mostBytes)
    drawnPictures.delete(key)
    drawnPictures.set(key, drawn)
    if (drawnPictures.size > MOST_KEPT)
      drawnPictures.delete(drawnPictures.keys().next().value!)
    return drawn
  })
}

/** A stored picture as one sees it, in a form that models take. The bytes know their type best; it fails for what is no picture. */
export async function toModelPicture(file: Blob, storedType = file.type, mostBytes = MOST_BYTES): Promise<ModelPicture> {
  const bytes = await readBytes(file)
  const mediaType = sniffMimeType(bytes.subarray(0, HEAD_LENGTH))
  const isKnown = KNOWN_TO_MODELS.includes(mediaType)
  const isTurned = mediaType === 'image/jpeg' && IS_TURNED.test(textOf(bytes, 0, NOTES_LENGTH))
  if (isKnown && !isTurned && bytes.length <= mostBytes)
    return { image: bytes, mediaType }
  try {
    const drawn = await drawOnce(bytes, mediaType || storedType, isKnown || (mediaType === 'image/webp' && isOpaqueWebp(bytes)), mostBytes)
    return { image: await readBytes(drawn), mediaType: drawn.type }
  }
  catch (error) {
    if (!isKnown)
      throw error
    // Damaged, or too large to be drawn. Models may read it all the same.
    return { image: bytes, mediaType }
  }
}

export function toDataUrl({ image, mediaType }: ModelPicture): string {
  return `data:${mediaType};base64,${image.toBase64()}`
}
