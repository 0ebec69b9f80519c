/** In pixels: larger than any place that shows an item's picture. */
const MAX_SIDE = 512

/** Draws a picture of any size as a small one. Fails if the page cannot draw it. */
export async function drawSmallPicture(file: Blob): Promise<string> {
  const address = URL.createObjectURL(file)
  try {
    const picture = new Image()
    picture.src = address
    await picture.decode()
    // Drawings may have no size of their own.
    const [width, height] = [picture.naturalWidth || MAX_SIDE, picture.naturalHeight || MAX_SIDE]
    const scale = Math.min(1, MAX_SIDE / Math.max(width, height))
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) })
    canvas.getContext('2d')!.drawImage(picture, 0, 0, canvas.width, canvas.height)
    return canvas.toDataURL('image/webp', 0.9)
  }
  finally {
    URL.revokeObjectURL(address)
  }
}
