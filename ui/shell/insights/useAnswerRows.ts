import { refDebounced } from '@vueuse/core'
import { computed, ref, shallowRef, watch } from 'vue'

/** Shorter waits would only make the charts flicker. */
const QUIET_MS = 200

/**
 * Rows that follow the question they answer. While there is nothing to ask, the last ones stay;
 * an answer that a newer question has overtaken is dropped.
 */
export function useAnswerRows<Q extends object, T>(question: () => Q | undefined, fetchRows: (question: Q) => Promise<T[]>) {
  const rows = shallowRef<T[]>([])
  const isFetching = ref(false)
  const hasAnswer = ref(false)
  const isSlow = refDebounced(isFetching, QUIET_MS)
  let turn = 0

  // Compared as text: each change of a source makes a new question object.
  watch(() => JSON.stringify(question()), async (asked) => {
    if (!asked)
      return
    const own = ++turn
    isFetching.value = true
    const answer = await fetchRows(JSON.parse(asked) as Q)
    if (own !== turn)
      return
    rows.value = answer
    hasAnswer.value = true
    isFetching.value = false
  }, { immediate: true })

  return { rows, isLoading: computed(() => isFetching.value && (isSlow.value || !hasAnswer.value)) }
}
