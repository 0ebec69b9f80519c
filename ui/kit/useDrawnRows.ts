import type { ComputedRef } from 'vue'
import { computed, ref } from 'vue'

interface DrawnRows<Row> {
  drawn: ComputedRef<Row[]>
  /** For the list's scroll event: the next ones come before one has reached the end. */
  drawMore: (event: Event) => void
  beginAnew: () => void
}

/** Of a long list only the rows that one has come to. To draw thousands takes many seconds. */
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
