import type { PictureFittingAnswer, PictureFittingRequest } from '#workers/pictureFittingWorker.ts'
import pLimit from 'p-limit'
import { askWorker } from '#ui/core/background/askWorker.ts'

/** 5 MB as Base64. Some vendors refuse larger pictures, and with them each later prompt of the chat. */
export const MOST_BYTES = 3_750_000
/** 16 MB as Base64, for all pictures of a request. */
const MOST_TOGETHER = 12_000_000

/** The most bytes that each picture of a request may have, so that all are taken together. It falls in few steps: after each, a service reads all pictures anew. */
export function mostBytesEach(sizes: readonly number[], mostTogether = MOST_TOGETHER): number {
  let most = Infinity
  while (most > 1000 && sizes.reduce((sum, size) => sum + Math.min(size, most), 0) > mostTogether)
    most = Math.min(MOST_BYTES, most / 2)
  return most
}

/** Encoding a photo takes a second, in which the page would stand still. */
async function draw(request: PictureFittingRequest, signal?: AbortSignal): Promise<Blob> {
  signal?.throwIfAborted()
  const worker = new Worker(new URL('../../../../workers/pictureFittingWorker.ts', import.meta.url), { type: 'module' })
  const answer = await askWorker<PictureFittingAnswer>(worker, request, signal)
  if ('error' in answer)
    throw new Error(answer.error)
  return answer
}

interface Form {
  /** The picture may be drawn as JPEG at once. */
  isPhoto: boolean
  /** The picture may have clear parts, which get a ground: some models see black there. */
  isClear?: boolean
}

interface Fitting {
  /** Names the picture's content, which never changes. */
  source?: string
  mostBytes: number
  /** The most pixels of the longer side. */
  maxSide?: number
}

/** Each prompt sends all pictures of its chat again. */
const fittedPictures = new Map<string, Blob>()
const MOST_KEPT_BYTES = 400_000_000

const keyOf = ({ source, mostBytes, maxSide }: Fitting) => `${source} ${mostBytes} ${maxSide}`

function keep(key: string, fitted: Blob): void {
  fittedPictures.delete(key)
  fittedPictures.set(key, fitted)
  let bytes = 0
  fittedPictures.forEach(({ size }) => bytes += size)
  for (const [oldest, { size }] of fittedPictures) {
    if (bytes <= MOST_KEPT_BYTES)
      return
    fittedPictures.delete(oldest)
    bytes -= size
  }
}

/** The picture of this source as `fitPicture` has made it. */
export function findFitted(fitting: Fitting): Blob | undefined {
  const key = keyOf(fitting)
  const fitted = fittedPictures.get(key)
  if (fitted)
    keep(key, fitted)
  return fitted
}

/** A photo of 48 megapixels takes 400 MB while it is drawn in its own size. */
const oneByOne = pLimit(1)
const fourAtOnce = pLimit(4)
const SMALL_SIDE = 3000

/** To draw a photo in its own size first would take three times as long. Screenshots, mostly PNG, begin in their own size: their text must stay readable. */
function sideFor({ type, size }: Blob, mostBytes: number): number | undefined {
  const isMuchTooLarge = type === 'image/jpeg' && mostBytes < MOST_BYTES && size > mostBytes
  return isMuchTooLarge ? mostBytes > 1_000_000 ? SMALL_SIDE : 2000 : undefined
}

/** Chats that stand side by side ask for the same pictures at the same time. */
const beingDrawn = new Map<string, Promise<Blob>>()

/** The picture as one sees it, with no more bytes and pixels than these. */
export async function fitPicture(picture: Blob, { isPhoto, isClear, ...fitting }: Fitting & Form, signal?: AbortSignal): Promise<Blob> {
  const { source, mostBytes, maxSide } = fitting
  const photoSide = sideFor(picture, mostBytes)
  const inTurn = (maxSide ?? photoSide ?? Infinity) <= SMALL_SIDE ? fourAtOnce : oneByOne
  const drawInTurn = () => inTurn(() => draw({ picture, isPhoto, isClear, mostBytes, maxSide, photoSide }, signal))
  if (!source)
    return drawInTurn()
  const key = keyOf(fitting)
  while (beingDrawn.has(key))
    await beingDrawn.get(key)!.catch(() => {})
  const kept = findFitted(fitting)
  if (kept)
    return kept
  const drawing = drawInTurn()
  beingDrawn.set(key, drawing)
  try {
    const fitted = await drawing
    keep(key, fitted)
    return fitted
  }
  finally {
    beingDrawn.delete(key)
  }
}
