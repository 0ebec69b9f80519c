/**
 * Holds the shapes a user can draw on a picture and the code that paints them on a canvas.
 * `drawAnnotation` picks the painter by type, for the live overlay as well as for the saved file.
 * Coordinates stay in picture pixels; the caller sets the transform that maps them to its canvas.
 */
export interface Point { x: number, y: number }

interface Span { from: Point, to: Point }
interface Inked { color: string, width: number }

/** Drawn on a picture, in its own pixels. */
export type MediaAnnotation
  = | { type: 'brush', points: Point[] } & Inked
    | { type: 'mosaic', blockSize: number, points: Point[] }
    | { type: 'text', color: string, fontSize: number, at: Point, text: string }
    | { type: 'arrow' | 'rectangle' | 'ellipse' } & Span & Inked

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D

const MOSAIC_COLOR = '#6b7280'

/** Blocks that cover the way without a gap. */
export function blocksTo({ x, y }: Point, { points, blockSize }: { points: Point[], blockSize: number }): Point[] {
  // `points` must hold at least one point: the way starts at the last.
  const last = points.at(-1)!
  // Rounding up keeps the steps no longer than a block. With blocks of 16, a move of 40 to the
  // right gives 2.5, so 3 points about 13.3 apart, the last on the target. No movement gives no
  // points.
  const count = Math.ceil(Math.hypot(x - last.x, y - last.y) / blockSize)
  return Array.from({ length: count }, (_, index) => ({ x: last.x + (x - last.x) * (index + 1) / count, y: last.y + (y - last.y) * (index + 1) / count }))
}

/** Covers the picture fully: the user relies on it to hide something. */
function drawMosaic(context: Context, { blockSize, points }: Extract<MediaAnnotation, { type: 'mosaic' }>): void {
  // Side and corner are whole pixels, so at scale 1 no block edge is blended with the picture
  // beneath.
  const block = Math.max(4, Math.round(blockSize))
  context.fillStyle = MOSAIC_COLOR
  for (const { x, y } of points)
    context.fillRect(Math.round(x - block / 2), Math.round(y - block / 2), block, block)
}

function drawArrow(context: Context, { from, to, width }: Span & Inked): void {
  // So short a line has no usable direction; at length zero `atan2` would give an arrow that
  // points right.
  if (Math.hypot(to.x - from.x, to.y - from.y) < 1)
    return
  const angle = Math.atan2(to.y - from.y, to.x - from.x)
  // The head grows with the line but never below 10: width 5 gives 16, width 3 would give 9.6 and
  // gets 10.
  const head = Math.max(10, width * 3.2)
  // A point one head length back from the tip, turned to one side of the shaft.
  const corner = (turn: number) => [to.x - head * Math.cos(angle + turn), to.y - head * Math.sin(angle + turn)] as const
  context.beginPath()
  context.moveTo(from.x, from.y)
  context.lineTo(to.x, to.y)
  context.stroke()
  context.beginPath()
  context.moveTo(to.x, to.y)
  context.lineTo(...corner(-Math.PI / 7))
  context.lineTo(...corner(Math.PI / 7))
  context.closePath()
  context.fill()
}

function drawLine(context: Context, [first, ...others]: readonly Point[]): void {
  // A single point paints nothing, in line with `isWorthKeeping`, which drops such a stroke.
  if (!first || others.length === 0)
    return
  context.beginPath()
  context.moveTo(first.x, first.y)
  others.forEach(({ x, y }) => context.lineTo(x, y))
  context.stroke()
}

export function drawAnnotation(context: Context, annotation: MediaAnnotation): void {
  // A mosaic carries no colour of its own, so it leaves before the colour is read.
  if (annotation.type === 'mosaic')
    return drawMosaic(context, annotation)
  context.strokeStyle = context.fillStyle = annotation.color
  if (annotation.type === 'text') {
    context.font = `${Math.max(10, Math.round(annotation.fontSize))}px sans-serif`
    context.textBaseline = 'top'
    return context.fillText(annotation.text, annotation.at.x, annotation.at.y)
  }
  context.lineWidth = annotation.width
  context.lineCap = context.lineJoin = 'round'
  if (annotation.type === 'brush')
    return drawLine(context, annotation.points)
  const { x, y, width, height } = rectangleOf(annotation)
  // Both sides must be tiny to skip it: a level or upright arrow has one side of zero and is still
  // drawn.
  if (width < 1 && height < 1)
    return
  if (annotation.type === 'arrow')
    return drawArrow(context, annotation)
  context.beginPath()
  if (annotation.type === 'rectangle')
    context.rect(x, y, width, height)
  else
    context.ellipse(x + width / 2, y + height / 2, width / 2, height / 2, 0, 0, 2 * Math.PI)
  context.stroke()
}

export interface Rectangle extends Point { width: number, height: number }

/**
 * Works for a drag in any direction: from (50, 80) to (20, 100) gives x 20, y 80, width 30, height
 * 20.
 */
export function rectangleOf({ from, to }: Span): Rectangle {
  return { x: Math.min(from.x, to.x), y: Math.min(from.y, to.y), width: Math.abs(to.x - from.x), height: Math.abs(to.y - from.y) }
}

/** Whether something finished is more than a click. */
export function isWorthKeeping(annotation: MediaAnnotation): boolean {
  switch (annotation.type) {
    case 'text': return true
    case 'mosaic': return annotation.points.length > 0
    case 'brush': return annotation.points.length > 1
    default: return rectangleOf(annotation).width > 2 || rectangleOf(annotation).height > 2
  }
}
