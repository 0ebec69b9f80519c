import { readBytes } from '../reading/unreadableFile.ts'
import { toDataUrl } from '../request/modelPictures.ts'

/** Twice as wide as the largest place that shows it. */
const MAX_SIDE = 640
const SMALL_ENOUGH = 60_000

/** A preview as it lies in a row: the library reads all rows at once, and some sites name pictures of several megabytes. */
export async function shrinkPicture(dataUrl: string, { maxSide = MAX_SIDE, smallEnough = SMALL_ENOUGH } = {}): Promise<string> {
  if (dataUrl.length <= smallEnough)
    return dataUrl
  try {
    const bitmap = await createImageBitmap(await (await fetch(dataUrl)).blob())
    const scale = Math.min(1, maxSide / Math.max(bitmap.width, bitmap.height))
    const canvas = new OffscreenCanvas(Math.max(1, Math.round(bitmap.width * scale)), Math.max(1, Math.round(bitmap.height * scale)))
    canvas.getContext('2d')!.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
    bitmap.close()
    const mediaType = 'image/webp'
    const shrunk = toDataUrl({ image: await readBytes(await canvas.convertToBlob({ type: mediaType, quality: 0.8 })), mediaType })
    return shrunk.length < dataUrl.length ? shrunk : dataUrl
  }
  catch {
    return dataUrl
  }
}
