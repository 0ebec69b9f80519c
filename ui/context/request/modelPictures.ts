import type { PictureFittingAnswer, PictureFittingRequest } from '#workers/pictureFittingWorker.ts'
import { createOrder } from '#shared/createOrder.ts'
import { askWorker } from '#ui/core/background/askWorker.ts'
import { HEAD_LENGTH, sniffMimeType } from '../reading/fileKind.ts'
import { readBytes } from '../reading/unreadableFile.ts'

export interface ModelPicture { image: Uint8Array, mediaType: string }

/** Formats that all vendors and the local engine read. Other pictures are converted. */
const KNOWN_TO_MODELS = ['image/png', 'image/jpeg', 'image/gif']

/** 5 MB as Base64. Some vendors refuse larger pictures, and with them each later prompt of the chat. */
const MOST_BYTES = 3_750_000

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

/** Encoding a photo takes a second, in which the page would stand still. */
async function fit(request: PictureFittingRequest, signal?: AbortSignal): Promise<Blob> {
  signal?.throwIfAborted()
  const worker = new Worker(new URL('../../../workers/pictureFittingWorker.ts', import.meta.url), { type: 'module' })
  const answer = await askWorker<PictureFittingAnswer>(worker, request, signal)
  if ('error' in answer)
    throw new Error(answer.error)
  return new Blob([answer.image], { type: answer.mediaType })
}

/** Each prompt sends all pictures of its chat again. */
const fittedPictures = new Map<string, Blob>()
const MOST_KEPT = 100
/** A photo of 48 megapixels takes 400 MB while it is drawn. */
const oneByOne = createOrder()

async function fitOnce(bytes: Uint8Array<ArrayBuffer>, type: string, request: Omit<PictureFittingRequest, 'picture'>, signal?: AbortSignal): Promise<Blob> {
  const digest = new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)).toHex()
  const key = `${digest} ${request.mostBytes}`
  return oneByOne(async () => {
    const fitted = fittedPictures.get(key) ?? await fit({ picture: new Blob([bytes], { type }), ...request }, signal)
    fittedPictures.delete(key)
    fittedPictures.set(key, fitted)
    if (fittedPictures.size > MOST_KEPT)
      fittedPictures.delete(fittedPictures.keys().next().value!)
    return fitted
  })
}

interface ModelPictureOptions { storedType?: string, mostBytes?: number, signal?: AbortSignal }

/** A stored picture as one sees it, in a form that models take. The bytes know their type best; it fails for what is no picture. */
export async function toModelPicture(file: Blob, { storedType = file.type, mostBytes = MOST_BYTES, signal }: ModelPictureOptions = {}): Promise<ModelPicture> {
  const bytes = await readBytes(file)
  const mediaType = sniffMimeType(bytes.subarray(0, HEAD_LENGTH))
  const isKnown = KNOWN_TO_MODELS.includes(mediaType)
  const isTurned = mediaType === 'image/jpeg' && IS_TURNED.test(textOf(bytes, 0, NOTES_LENGTH))
  if (isKnown && !isTurned && bytes.length <= mostBytes)
    return { image: bytes, mediaType }
  try {
    const fitted = await fitOnce(bytes, mediaType || storedType, { isPhoto: isKnown || (mediaType === 'image/webp' && isOpaqueWebp(bytes)), mostBytes }, signal)
    return { image: await readBytes(fitted), mediaType: fitted.type }
  }
  catch (error) {
    if (!isKnown || signal?.aborted)
      throw error
    // Damaged, or too large to be drawn. Models may read it all the same.
    return { image: bytes, mediaType }
  }
}

export function toDataUrl({ image, mediaType }: ModelPicture): string {
  return `data:${mediaType};base64,${image.toBase64()}`
}
