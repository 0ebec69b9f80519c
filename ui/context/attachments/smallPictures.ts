import { createOrder } from '#shared/createOrder.ts'
import { getWorkspaceFile } from '#ui/data/files/workspaceFiles.ts'
import { drawPicture } from '../reading/drawPicture.ts'

/** The browser decodes a picture in its full size at each place that shows it, however small: 50 MB for a phone's photo. Pictures in other formats may move or have clear parts, and stay as they are. */
export const isLargePhoto = ({ type, size }: Blob): boolean => type === 'image/jpeg' && size > 1_000_000

/** Small photos by the path of their file, whose content never changes. */
const drawnPhotos = new Map<string, Blob>()
const MOST_KEPT = 500
const oneByOne = createOrder()

async function drawSmall(path: string, photo: Blob): Promise<Blob> {
  const drawn = drawnPhotos.get(path) ?? await drawPicture(photo, { type: 'image/jpeg', maxSide: 640, quality: 0.8 })
  drawnPhotos.set(path, drawn)
  if (drawnPhotos.size > MOST_KEPT)
    drawnPhotos.delete(drawnPhotos.keys().next().value!)
  return drawn
}

/** A stored picture for a small place; nothing when its file is missing. */
export async function getSmallPicture(path: string): Promise<Blob | undefined> {
  const drawn = drawnPhotos.get(path)
  if (drawn)
    return drawn
  const file = await getWorkspaceFile(path)
  // What cannot be drawn is shown as it is.
  return file && isLargePhoto(file) ? oneByOne(() => drawSmall(path, file)).catch(() => file) : file
}
