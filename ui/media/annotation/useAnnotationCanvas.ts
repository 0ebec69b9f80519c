/*
 * Turns pointer events into annotations and a crop, and paints both over the picture. A press
 * begins a draft, a new crop or a drag of the old one; moves extend it, and release either commits
 * or drops it. Finished work lives in shallow refs that are replaced, not mutated, which is what
 * triggers the watchers. Undo and redo move entries between two lists.
 */
import type { Ref } from 'vue'
import type { MediaAnnotation, Point, Rectangle } from './annotations.ts'
import type { AnnotationTool } from './annotationTools.ts'
import type { CropHandle } from './crop.ts'
import { useDevicePixelRatio, useElementSize } from '@vueuse/core'
import { computed, reactive, shallowRef, watch } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { blocksTo, drawAnnotation, isWorthKeeping, rectangleOf } from './annotations.ts'
import { annotationColors } from './annotationTools.ts'
import { cropWithin, dragCrop, drawCropOverlay, hitTestCropHandle } from './crop.ts'

/** On larger pictures a line is as much wider, so that it looks the same everywhere. */
const USUAL_SIDE = 1536

interface CropDrag { handle: CropHandle, from: Point, start: Rectangle }

/**
 * Draws on a canvas that lies over the picture and has the size in which it is shown, however large the file is.
 * All points are in pixels of the picture: the file is drawn from them anew when it is saved.
 */
export function useAnnotationCanvas(canvas: Ref<HTMLCanvasElement | null>, picture: Ref<ImageBitmap | undefined>) {
  const choice = reactive({ tool: 'brush' as AnnotationTool, color: annotationColors[0].value as string, strokeWidth: 4, fontSize: 26, text: '' })
  const annotations = shallowRef<MediaAnnotation[]>([])
  const undone = shallowRef<MediaAnnotation[]>([])
  const crop = shallowRef<Rectangle>()

  // At most one of `draft`, `cropDraft` and `drag` is set, and only during a press. They are not
  // reactive, so the pointer handlers ask for a redraw themselves.
  let draft: MediaAnnotation | undefined
  let cropDraft: { from: Point, to: Point } | undefined
  let drag: CropDrag | undefined
  /** Where the user last pressed for a text before typing it. */
  let placeOfText: Point | undefined

  const { width: shownWidth } = useElementSize(canvas)
  const { pixelRatio } = useDevicePixelRatio()
  /** Pixels of the picture in one of the screen. */
  const scale = computed(() => picture.value && shownWidth.value ? picture.value.width / shownWidth.value : 1)
  // A picture 3072 wide gives 2, so a stroke of 4 becomes 8 pixels of the file; smaller pictures
  // stay at 1.
  const widening = computed(() => Math.max(1, Math.max(picture.value?.width ?? 0, picture.value?.height ?? 0) / USUAL_SIDE))

  function draw(): void {
    const context = canvas.value?.getContext('2d')
    if (!context || !picture.value)
      return
    const zoom = canvas.value!.width / picture.value.width
    // Back to the plain transform first, so that the clearing covers the canvas in its own pixels.
    context.setTransform(1, 0, 0, 1, 0, 0)
    context.clearRect(0, 0, canvas.value!.width, canvas.value!.height)
    context.setTransform(zoom, 0, 0, zoom, 0, 0)
    for (const annotation of draft ? [...annotations.value, draft] : annotations.value)
      drawAnnotation(context, annotation)
    // A crop being drawn hides the finished one, which stays stored until release.
    const shownCrop = cropDraft ? rectangleOf(cropDraft) : crop.value
    if (shownCrop)
      drawCropOverlay(context, shownCrop, picture.value, scale.value)
  }

  let frame: number | undefined
  /** Once a frame, however often the pointer tells where it is. */
  function redraw(): void {
    // The handle is cleared before drawing, so the next change can ask for a new frame.
    frame ??= requestAnimationFrame(() => {
      frame = undefined
      draw()
    })
  }
  // Setting a canvas's size empties it, so it is drawn at once instead of in the next frame.
  watch([shownWidth, pixelRatio, picture], () => {
    if (!canvas.value || !picture.value)
      return
    canvas.value.width = Math.round(shownWidth.value * pixelRatio.value)
    canvas.value.height = Math.round(canvas.value.width * picture.value.height / picture.value.width)
    draw()
  }, { flush: 'post' })
  watch([annotations, crop], redraw)

  // Measured against the box on the screen: in a picture 400 wide that is shown 200 wide, a press
  // 50 from the left edge is x 100.
  function pointOf(event: { clientX: number, clientY: number }): Point {
    const { left, top, width, height } = canvas.value!.getBoundingClientRect()
    return { x: (event.clientX - left) * picture.value!.width / width, y: (event.clientY - top) * picture.value!.height / height }
  }

  function add(annotation: MediaAnnotation): void {
    annotations.value = [...annotations.value, annotation]
    // A new annotation ends the chance to redo what was undone before it.
    undone.value = []
  }

  function begin(point: Point): void {
    const { tool, color } = choice
    const width = choice.strokeWidth * widening.value
    if (tool === 'text') {
      const text = choice.text.trim()
      // A press without text remembers its place for `placeTypedText`; one with text forgets it,
      // so the same text is not placed twice.
      placeOfText = text ? undefined : point
      if (text)
        add({ type: tool, color, fontSize: choice.fontSize * widening.value, at: point, text })
      else
        useAppToast().add({ severity: 'warn', summary: t('warning'), detail: t('mediaStudio.annotation.noText'), life: 2000 })
    }
    else if (tool === 'crop') {
      // A press on a handle or inside the crop drags it; elsewhere it starts a new one.
      const handle = crop.value && hitTestCropHandle(point, crop.value, scale.value)
      if (handle)
        drag = { handle, from: point, start: crop.value! }
      else
        cropDraft = { from: point, to: point }
    }
    else if (tool === 'brush') {
      draft = { type: tool, color, width, points: [point] }
    }
    else if (tool === 'mosaic') {
      // Blocks are twice the stroke width: a stroke of 4 on a usual picture gives blocks of 8.
      draft = { type: tool, blockSize: Math.max(4, Math.round(width * 2)), points: [point] }
    }
    else {
      draft = { type: tool, color, width, from: point, to: point }
    }
  }

  function follow(event: PointerEvent): void {
    const point = pointOf(event)
    // Measured from where the drag began, not from the last event, so a crop held at the edge
    // follows the pointer again without drift.
    if (drag)
      crop.value = dragCrop(drag.start, drag.handle, { x: point.x - drag.from.x, y: point.y - drag.from.y }, picture.value!)
    else if (cropDraft)
      cropDraft.to = { x: Math.min(Math.max(point.x, 0), picture.value!.width), y: Math.min(Math.max(point.y, 0), picture.value!.height) }
    // The browser joins several points of a fast hand into one event.
    else if (draft?.type === 'brush')
      draft.points.push(...event.getCoalescedEvents().map(pointOf), point)
    else if (draft?.type === 'mosaic')
      draft.points.push(...blocksTo(point, draft))
    else if (draft && 'to' in draft)
      draft.to = point
  }

  function end(): void {
    // A rectangle too small to be a crop leaves the former crop as it was.
    if (cropDraft)
      crop.value = cropWithin(rectangleOf(cropDraft), picture.value!) ?? crop.value
    if (draft && isWorthKeeping(draft))
      add(draft)
    draft = cropDraft = drag = undefined
  }

  /** Who was asked for a text types it, and may well save without pressing on the picture again. */
  function placeTypedText(): void {
    // `begin` takes its branch with text here, which clears the place; a further call does
    // nothing.
    if (placeOfText && choice.tool === 'text' && choice.text.trim())
      begin(placeOfText)
  }

  const isDown = () => Boolean(draft || cropDraft || drag)

  return {
    choice,
    annotations,
    undone,
    crop,
    placeTypedText,
    undo(): void {
      const last = annotations.value.at(-1)
      if (!last)
        return
      annotations.value = annotations.value.slice(0, -1)
      undone.value = [...undone.value, last]
    },
    redo(): void {
      const last = undone.value.at(-1)
      if (!last)
        return
      // Goes round `add`, which would empty the list of undone annotations after the first redo.
      undone.value = undone.value.slice(0, -1)
      annotations.value = [...annotations.value, last]
    },
    onPointerDown(event: PointerEvent): void {
      // Only the main button draws, and a second finger cannot start anything while a press is
      // under way.
      if (event.button !== 0 || !picture.value || isDown())
        return
      // With the pointer captured, moves and release still arrive when it leaves the canvas.
      canvas.value!.setPointerCapture(event.pointerId)
      begin(pointOf(event))
      redraw()
    },
    onPointerMove(event: PointerEvent): void {
      if (!isDown())
        return
      follow(event)
      redraw()
    },
    onPointerUp(): void {
      end()
      redraw()
    },
  }
}
