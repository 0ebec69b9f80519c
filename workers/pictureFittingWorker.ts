import { drawBitmap } from '#ui/context/reading/drawPicture.ts'

export interface PictureFittingRequest { picture: Blob, isPhoto: boolean, mostBytes: number }
export type PictureFittingAnswer = { image: Uint8Array<ArrayBuffer>, mediaType: string } | { error: string }

/** Until a picture is small enough. A long page's screenshot keeps its size first: its text could not be read otherwise. */
const JPEG_ATTEMPTS = [{ quality: 0.9 }, { quality: 0.7 }, { quality: 0.9, maxSide: 4096 }, { quality: 0.9, maxSide: 2048 }]

async function fit({ picture, isPhoto, mostBytes }: PictureFittingRequest): Promise<PictureFittingAnswer> {
  const bitmap = await createImageBitmap(picture)
  let drawn = isPhoto ? undefined : await drawBitmap(bitmap, { type: 'image/png' })
  for (const attempt of JPEG_ATTEMPTS) {
    if (drawn && drawn.size <= mostBytes)
      break
    drawn = await drawBitmap(bitmap, { type: 'image/jpeg', ...attempt })
  }
  return { image: new Uint8Array(await drawn!.arrayBuffer()), mediaType: drawn!.type }
}

globalThis.addEventListener('message', ({ data }: MessageEvent<PictureFittingRequest>) =>
  void fit(data).catch((error): PictureFittingAnswer => ({ error: String(error) })).then(answer => globalThis.postMessage(answer)))
