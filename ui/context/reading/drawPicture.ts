interface Drawing {
  type: 'image/png' | 'image/jpeg' | 'image/webp'
  /** Larger ones shrink to it; without it each keeps its size. */
  maxSide?: number
  /** From 0 to 1. */
  quality?: number
  /** The colour below clear parts. JPEG has no transparency: they would turn black and hide black text, so it gets white if none is named. */
  ground?: 'white' | 'black'
}

/** Only the encoding takes time: the bitmap may be closed as soon as this returns. */
export function drawBitmap(bitmap: ImageBitmap, { type, maxSide = Infinity, quality, ...drawing }: Drawing): Promise<Blob> {
  const scale = Math.min(1, maxSide / Math.max(bitmap.width, bitmap.height))
  const canvas = new OffscreenCanvas(Math.max(1, Math.round(bitmap.width * scale)), Math.max(1, Math.round(bitmap.height * scale)))
  const context = canvas.getContext('2d')!
  const ground = drawing.ground ?? (type === 'image/jpeg' ? 'white' : undefined)
  if (ground) {
    context.fillStyle = ground
    context.fillRect(0, 0, canvas.width, canvas.height)
  }
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  return canvas.convertToBlob({ type, quality })
}

/** A picture drawn and encoded anew. It fails for what the page cannot show. */
export async function drawPicture(picture: Blob, drawing: Drawing): Promise<Blob> {
  const bitmap = await createImageBitmap(picture)
  const drawn = drawBitmap(bitmap, drawing)
  bitmap.close()
  return drawn
}
