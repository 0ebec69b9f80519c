import { drawBitmap } from '#ui/context/reading/drawPicture.ts'

export interface PictureFittingRequest {
  picture: Blob
  isPhoto: boolean
  mostBytes: number
  /** The most pixels of the longer side. */
  maxSide?: number
  /** The same, but not for the screenshot of a long page. */
  photoSide?: number
}
export type PictureFittingAnswer = Blob | { error: string }

/** Until a picture is small enough. A long page's screenshot keeps its size first, and then much of it: its text could not be read otherwise. */
function jpegAttempts(isLong: boolean): { quality: number, maxSide?: number }[] {
  return [
    { quality: 0.9 },
    { quality: 0.7 },
    ...isLong ? [{ quality: 0.7, maxSide: 8000 }] : [],
    { quality: 0.9, maxSide: 4096 },
    { quality: 0.9, maxSide: 2048 },
    ...[1448, 1024, 724, 512, 362].map(maxSide => ({ quality: 0.7, maxSide })),
  ]
}

async function fit({ picture, isPhoto, mostBytes, ...sides }: PictureFittingRequest): Promise<Blob> {
  const bitmap = await createImageBitmap(picture)
  const longerSide = Math.max(bitmap.width, bitmap.height)
  const isLong = longerSide > 2 * Math.min(bitmap.width, bitmap.height)
  const maxSide = sides.maxSide ?? (isLong ? undefined : sides.photoSide)
  if (maxSide && longerSide <= maxSide && picture.size <= mostBytes)
    return picture
  let drawn = isPhoto ? undefined : await drawBitmap(bitmap, { type: 'image/png', maxSide })
  for (const attempt of jpegAttempts(isLong)) {
    if (drawn && drawn.size <= mostBytes)
      break
    if (!maxSide || !attempt.maxSide || attempt.maxSide < maxSide)
      drawn = await drawBitmap(bitmap, { type: 'image/jpeg', maxSide, ...attempt })
  }
  return drawn!
}

globalThis.addEventListener('message', ({ data }: MessageEvent<PictureFittingRequest>) =>
  void fit(data).catch((error): PictureFittingAnswer => ({ error: String(error) })).then(answer => globalThis.postMessage(answer)))
