import type { Point, Rectangle } from './annotations.ts'

/** The sides that are dragged, or the whole. */
export type CropHandle = 'move' | 'top' | 'bottom' | 'left' | 'right' | 'top-left' | 'top-right' | 'bottom-left' | 'bottom-right'

const MIN_SIDE = 8
const TOLERANCE = 16
const INNER_MARGIN = 2
const HANDLE_SIDE = 8
const COLOR = '#f59e0b'

const clamp = (value: number, min: number, max: number) => Math.min(Math.max(value, min), max)

/** What of a drawn rectangle lies in the picture; nothing when that is too small to be meant. */
export function cropWithin({ x, y, width, height }: Rectangle, picture: { width: number, height: number }): Rectangle | undefined {
  const [left, top] = [clamp(x, 0, picture.width), clamp(y, 0, picture.height)]
  const inside = { x: left, y: top, width: clamp(x + width, 0, picture.width) - left, height: clamp(y + height, 0, picture.height) - top }
  return inside.width >= 2 && inside.height >= 2 ? inside : undefined
}

/** `scale` is how many pixels of the picture one of the screen shows: a hand is as exact on a large picture as on a small one. */
export function hitTestCropHandle({ x, y }: Point, crop: Rectangle, scale = 1): CropHandle | undefined {
  const reach = TOLERANCE * scale
  const [right, bottom] = [crop.x + crop.width, crop.y + crop.height]
  const isWithin = (value: number, from: number, to: number, margin: number) => value >= from - margin && value <= to + margin
  if (!isWithin(x, crop.x, right, reach) || !isWithin(y, crop.y, bottom, reach))
    return undefined
  const vertical = Math.abs(y - crop.y) <= reach ? 'top' : Math.abs(y - bottom) <= reach ? 'bottom' : ''
  const horizontal = Math.abs(x - crop.x) <= reach ? 'left' : Math.abs(x - right) <= reach ? 'right' : ''
  const side = [vertical, horizontal].filter(Boolean).join('-') as CropHandle | ''
  return side || (isWithin(x, crop.x, right, -INNER_MARGIN) && isWithin(y, crop.y, bottom, -INNER_MARGIN) ? 'move' : undefined)
}

/** The rectangle after its handle was dragged so far; it stays in the picture and never vanishes. */
export function dragCrop(start: Rectangle, handle: CropHandle, { x: dx, y: dy }: Point, picture: { width: number, height: number }): Rectangle {
  let { x, y, width, height } = start
  if (handle === 'move')
    return { x: clamp(x + dx, 0, picture.width - width), y: clamp(y + dy, 0, picture.height - height), width, height }
  if (handle.includes('left')) {
    x = clamp(x + dx, 0, x + width - MIN_SIDE)
    width += start.x - x
  }
  if (handle.includes('right'))
    width = clamp(width + dx, MIN_SIDE, picture.width - x)
  if (handle.includes('top')) {
    y = clamp(y + dy, 0, y + height - MIN_SIDE)
    height += start.y - y
  }
  if (handle.includes('bottom'))
    height = clamp(height + dy, MIN_SIDE, picture.height - y)
  return { x, y, width, height }
}

/** Darkens what is cut off. `scale` as above: lines and handles are as large as on any other picture. */
export function drawCropOverlay(
  context: CanvasRenderingContext2D,
  { x, y, width, height }: Rectangle,
  picture: { width: number, height: number },
  scale = 1,
): void {
  if (width < 2 || height < 2)
    return
  context.save()
  context.fillStyle = 'rgba(0, 0, 0, 0.32)'
  context.fillRect(0, 0, picture.width, y)
  context.fillRect(0, y, x, height)
  context.fillRect(x + width, y, picture.width - x - width, height)
  context.fillRect(0, y + height, picture.width, picture.height - y - height)
  context.strokeStyle = context.fillStyle = COLOR
  context.lineWidth = 2 * scale
  context.setLineDash([6 * scale, 4 * scale])
  context.strokeRect(x, y, width, height)
  const side = HANDLE_SIDE * scale
  for (const [column, row] of [[0, 0], [0.5, 0], [1, 0], [0, 0.5], [1, 0.5], [0, 1], [0.5, 1], [1, 1]] as const)
    context.fillRect(x + column * width - side / 2, y + row * height - side / 2, side, side)
  context.restore()
}
