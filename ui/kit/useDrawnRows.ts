import type { ComputedRef } from 'vue'
import { computed, ref } from 'vue'

interface DrawnRows<Row> {
  drawn: ComputedRef<Row[]>
  /** For the list's scroll event: draws the next rows before the user has reached the end. */
  drawMore: (event: Event) => void
  beginAnew: () => void
}

/** Draws a long list in portions, as the user scrolls: thousands of rows at once take many seconds. */
export function useDrawnRows<Row>(rows: () => readonly Row[], portion: number): DrawnRows<Row> {
  const count = ref(portion)
  return {
    drawn: computed(() => rows().slice(0, count.value)),
    drawMore({ currentTarget }) {
      const { scrollTop, scrollHeight, clientHeight } = currentTarget as HTMLElement
      if (scrollTop + 2 * clientHeight > scrollHeight && count.value < rows().length)
        count.value += portion
    },
    beginAnew: () => void (count.value = portion),
  }
}
