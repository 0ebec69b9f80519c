import { drawBitmap } from '#ui/context/reading/drawPicture.ts'

export interface PictureFittingRequest {
  picture: Blob
  isPhoto: boolean
  mostBytes: number
  /** The most pixels of the longer side. */
  maxSide?: number
}
export type PictureFittingAnswer = Blob | { error: string }

/** Until a picture is small enough. A long page's screenshot keeps its size first: its text could not be read otherwise. */
const JPEG_ATTEMPTS: { quality: number, maxSide?: number }[] = [
  { quality: 0.9 },
  { quality: 0.7 },
  { quality: 0.7, maxSide: 8000 },
  { quality: 0.9, maxSide: 4096 },
  { quality: 0.9, maxSide: 2048 },
  ...[1448, 1024, 724, 512, 362].map(maxSide => ({ quality: 0.7, maxSide })),
]

async function fit({ picture, isPhoto, mostBytes, maxSide }: PictureFittingRequest): Promise<Blob> {
  const bitmap = await createImageBitmap(picture)
  if (maxSide && Math.max(bitmap.width, bitmap.height) <= maxSide && picture.size <= mostBytes)
    return picture
  let drawn = isPhoto ? undefined : await drawBitmap(bitmap, { type: 'image/png', maxSide })
  for (const attempt of JPEG_ATTEMPTS) {
    if (drawn && drawn.size <= mostBytes)
      break
    if (!maxSide || !attempt.maxSide || attempt.maxSide < maxSide)
      drawn = await drawBitmap(bitmap, { type: 'image/jpeg', maxSide, ...attempt })
  }
  return drawn!
}

globalThis.addEventListener('message', ({ data }: MessageEvent<PictureFittingRequest>) =>
  void fit(data).catch((error): PictureFittingAnswer => ({ error: String(error) })).then(answer => globalThis.postMessage(answer)))
