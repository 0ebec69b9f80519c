import { drawPicture } from '#ui/context/reading/drawPicture.ts'
import { readBytes } from '#ui/context/reading/unreadableFile.ts'
import { toDataUrl } from '#ui/context/request/modelPictures.ts'
import { logWarn } from '#ui/core/log/log.ts'

/** Larger ones make no better video, and some services refuse them. */
const MAX_SIDE = 2048
const QUALITY = 0.92

/** A picture as video services take it. One that cannot be drawn is sent as it is. */
export async function encodeFrame(dataUrl: string): Promise<string> {
  try {
    const jpeg = await drawPicture(await (await fetch(dataUrl)).blob(), { type: 'image/jpeg', maxSide: MAX_SIDE, quality: QUALITY })
    return toDataUrl({ image: await readBytes(jpeg), mediaType: jpeg.type })
  }
  catch (error) {
    logWarn('A picture for a video could not be encoded', error)
    return dataUrl
  }
}
