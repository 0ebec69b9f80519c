import { drawPicture } from '../reading/drawPicture.ts'
import { HEAD_LENGTH, sniffMimeType } from '../reading/fileKind.ts'
import { readBytes } from '../reading/unreadableFile.ts'

/** Formats that all vendors accept. Other pictures are converted. */
const KNOWN_TO_MODELS = ['image/png', 'image/jpeg', 'image/gif', 'image/webp']

/** A stored picture in a form that models take. The bytes know their type best; it fails for what is no picture. */
export async function toModelPicture(file: Blob, storedType = file.type): Promise<{ image: Uint8Array, mediaType: string }> {
  const mediaType = sniffMimeType(await readBytes(file.slice(0, HEAD_LENGTH)))
  return KNOWN_TO_MODELS.includes(mediaType)
    ? { image: await readBytes(file), mediaType }
    : { image: await readBytes(await drawPicture(file.slice(0, file.size, mediaType || storedType), { type: 'image/png' })), mediaType: 'image/png' }
}

export function toDataUrl({ image, mediaType }: { image: Uint8Array, mediaType: string }): string {
  return `data:${mediaType};base64,${image.toBase64()}`
}
