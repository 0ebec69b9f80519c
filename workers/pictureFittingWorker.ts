import { drawBitmap } from '#ui/context/reading/drawPicture.ts'

export interface PictureFittingRequest {
  picture: Blob
  isPhoto: boolean
  /** The picture may have clear parts, which get a ground. */
  isClear?: boolean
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

const SAMPLE_SIDE = 512

/** The colour on which all that shows of a picture can be seen: white letters would vanish on white. Nothing when no part is clear. */
function groundFor(bitmap: ImageBitmap): 'white' | 'black' | undefined {
  const scale = Math.min(1, SAMPLE_SIDE / Math.max(bitmap.width, bitmap.height))
  const canvas = new OffscreenCanvas(Math.ceil(bitmap.width * scale), Math.ceil(bitmap.height * scale))
  const context = canvas.getContext('2d')!
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  const { data } = context.getImageData(0, 0, canvas.width, canvas.height)
  let [isClear, shown, light, dark] = [false, 0, 0, 0]
  for (let index = 0; index < data.length; index += 4) {
    const [red, green, blue, strength] = [data[index]!, data[index + 1]!, data[index + 2]!, data[index + 3]!]
    isClear ||= strength < 255
    shown += strength
    if (0.3 * red + 0.6 * green + 0.1 * blue > 160)
      light += strength
    else if (Math.max(red, green, blue) <= 130)
      dark += strength
  }
  if (!isClear)
    return undefined
  return light > shown / 10 && dark < shown / 1000 ? 'black' : 'white'
}

async function fit({ picture, isPhoto, isClear, mostBytes, ...sides }: PictureFittingRequest): Promise<Blob> {
  const bitmap = await createImageBitmap(picture)
  const longerSide = Math.max(bitmap.width, bitmap.height)
  const isLong = longerSide > 2 * Math.min(bitmap.width, bitmap.height)
  const maxSide = sides.maxSide ?? (isLong ? undefined : sides.photoSide)
  const ground = isClear ? groundFor(bitmap) : undefined
  if (!ground && maxSide && longerSide <= maxSide && picture.size <= mostBytes)
    return picture
  let drawn = isPhoto ? undefined : await drawBitmap(bitmap, { type: 'image/png', maxSide, ground })
  for (const attempt of jpegAttempts(isLong)) {
    if (drawn && drawn.size <= mostBytes)
      break
    if (!maxSide || !attempt.maxSide || attempt.maxSide < maxSide)
      drawn = await drawBitmap(bitmap, { type: 'image/jpeg', maxSide, ground, ...attempt })
  }
  return drawn!
}

globalThis.addEventListener('message', ({ data }: MessageEvent<PictureFittingRequest>) =>
  void fit(data).catch((error): PictureFittingAnswer => ({ error: String(error) })).then(answer => globalThis.postMessage(answer)))
