import { drawPicture } from '../reading/drawPicture.ts'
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
    const picture = await drawPicture(await (await fetch(dataUrl)).blob(), { type: 'image/webp', maxSide, quality: 0.8 })
    const shrunk = toDataUrl({ image: await readBytes(picture), mediaType: picture.type })
    return shrunk.length < dataUrl.length ? shrunk : dataUrl
  }
  catch {
    return dataUrl
  }
}
