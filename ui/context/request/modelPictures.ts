import { fitPicture, MOST_BYTES } from '#ui/models/call/refusals/fitPicture.ts'
import { withoutPictureNotes } from '#ui/models/call/request/withoutPictureNotes.ts'
import { HEAD_LENGTH, sniffMimeType } from '../reading/fileKind.ts'
import { readBytes } from '../reading/unreadableFile.ts'

export interface ModelPicture { image: Uint8Array, mediaType: string }

/** Formats that all vendors and the local engine read. Other pictures are converted. */
const KNOWN_TO_MODELS = ['image/png', 'image/jpeg']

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

interface ModelPictureOptions {
  /** Names the file, whose content never changes. What was fitted is kept by this name. */
  source?: string
  storedType?: string
  mostBytes?: number
  signal?: AbortSignal
}

/** A stored picture as one sees it, in a form that models take. The bytes know their type best; it fails for what is no picture. */
export async function toModelPicture(
  file: Blob,
  { source, storedType = file.type, mostBytes = MOST_BYTES, signal }: ModelPictureOptions = {},
): Promise<ModelPicture> {
  const beginning = await readBytes(file.slice(0, NOTES_LENGTH))
  const mediaType = sniffMimeType(beginning.subarray(0, HEAD_LENGTH))
  const isKnown = KNOWN_TO_MODELS.includes(mediaType)
  const isTurned = mediaType === 'image/jpeg' && IS_TURNED.test(textOf(beginning, 0, NOTES_LENGTH))
  if (isKnown && !isTurned && file.size <= mostBytes)
    return { image: withoutPictureNotes(await readBytes(file)), mediaType }
  try {
    const isPhoto = isKnown || (mediaType === 'image/webp' && isOpaqueWebp(beginning))
    const fitted = await fitPicture(file.slice(0, file.size, mediaType || storedType), { source, isPhoto, mostBytes }, signal)
    return { image: await readBytes(fitted), mediaType: fitted.type }
  }
  catch (error) {
    if (!isKnown || signal?.aborted)
      throw error
    // Damaged, or too large to be drawn. Models may read it all the same.
    return { image: withoutPictureNotes(await readBytes(file)), mediaType }
  }
}

export function toDataUrl({ image, mediaType }: ModelPicture): string {
  return `data:${mediaType};base64,${image.toBase64()}`
}
