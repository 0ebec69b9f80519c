import { logWarn } from '#ui/core/log/log.ts'

/** Larger ones make no better video, and some services refuse them. */
const MAX_SIDE = 2048
const QUALITY = 0.92

/** A picture as video services take it. One that cannot be drawn goes as it is. */
export async function encodeFrame(dataUrl: string): Promise<string> {
  try {
    const bitmap = await createImageBitmap(await (await fetch(dataUrl)).blob())
    const scale = Math.min(1, MAX_SIDE / Math.max(bitmap.width, bitmap.height))
    const canvas = new OffscreenCanvas(Math.max(1, Math.round(bitmap.width * scale)), Math.max(1, Math.round(bitmap.height * scale)))
    const context = canvas.getContext('2d')!
    // JPEG knows no transparency: what is clear would turn black.
    context.fillStyle = 'white'
    context.fillRect(0, 0, canvas.width, canvas.height)
    context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
    bitmap.close()
    const jpeg = await canvas.convertToBlob({ type: 'image/jpeg', quality: QUALITY })
    return `data:image/jpeg;base64,${(await jpeg.bytes()).toBase64()}`
  }
  catch (error) {
    logWarn('A picture for a video could not be encoded', error)
    return dataUrl
  }
}
