import type { MaybeRef, Ref } from 'vue'
import { useElementSize, useEventListener, useRafFn, useTimeoutFn } from '@vueuse/core'
import { computed, nextTick, ref, unref } from 'vue'

const OVERSCAN = 8
const REST = 100

/** The rows of a scrolled list that are in view, with some to spare. All rows have one height; above some there may be a gap. */
export function useVirtualRows<Row>(
  container: Ref<HTMLElement | null>,
  rows: Ref<Row[]>,
  rowHeight: MaybeRef<number>,
  gapAbove: (row: Row, index: number) => number = () => 0,
) {
  const scrollTop = ref(0)
  const { height } = useElementSize(container)
  useEventListener(container, 'scroll', readPosition, { passive: true })

  // A row that is scrolled away would take the keyboard with it. The list must be focusable.
  useEventListener(container, 'focusout', async ({ target, relatedTarget }) => {
    await nextTick()
    if (!relatedTarget && document.activeElement === document.body && !(target as Node).isConnected)
      container.value?.focus({ preventScroll: true })
  })

  // While the user scrolls too fast for any row to be kept, no spare rows are drawn: that halves the work of a frame.
  const isJumping = ref(true)
  const { start: awaitRest } = useTimeoutFn(() => (isJumping.value = false), REST)
  const overscan = computed(() => isJumping.value ? 0 : OVERSCAN)

  function readPosition(): void {
    const position = container.value?.scrollTop ?? 0
    if (Math.abs(position - scrollTop.value) > height.value) {
      isJumping.value = true
      awaitRest()
    }
    scrollTop.value = position
  }

  // The page around the list is drawn first, its rows a frame later: together they would take too long for one frame.
  const isDrawn = ref(false)
  useRafFn(() => (isDrawn.value = true), { once: true })

  /** Where each row begins with its gap, and at last where the list ends. */
  const tops = computed(() => {
    const positions = [0]
    rows.value.forEach((row, index) => positions.push(positions[index]! + gapAbove(row, index) + unref(rowHeight)))
    return positions
  })

  /** The row at a position; with gaps it lies at or before the one that even heights would give. */
  function rowAt(position: number): number {
    let index = Math.min(Math.floor(position / unref(rowHeight)), rows.value.length)
    while (index > 0 && tops.value[index]! > position)
      index--
    return index
  }

  const start = computed(() => {
    // A list that has become shorter is drawn before the browser has moved the scroller back.
    const last = Math.max(0, tops.value.at(-1)! - height.value)
    return Math.max(0, rowAt(Math.min(scrollTop.value, last)) - overscan.value)
  })
  const shown = computed(() => {
    if (!isDrawn.value)
      return []
    const count = Math.ceil(height.value / unref(rowHeight)) + 2 * overscan.value + 1
    return rows.value.slice(start.value, start.value + count).map((row, offset) => ({ row, index: start.value + offset }))
  })
  const spacerStyle = computed(() => ({ height: `${tops.value.at(-1)}px`, paddingTop: `${tops.value[start.value]}px` }))

  /** Scrolls no further than needed to show the whole row. */
  function reveal(index: number): void {
    const scroller = container.value
    if (!scroller)
      return
    const [top = 0, bottom = top] = tops.value.slice(index, index + 2)
    if (top < scroller.scrollTop)
      scroller.scrollTop = top
    else if (bottom > scroller.scrollTop + scroller.clientHeight)
      scroller.scrollTop = bottom - scroller.clientHeight
    readPosition()
  }

  return { shown, spacerStyle, reveal }
}
