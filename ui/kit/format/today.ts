import { createSharedComposable, useNow } from '@vueuse/core'
import { computed } from 'vue'

/** The beginning of the day, in milliseconds. It changes on an open page, too, also when the machine has slept over midnight. */
export const useToday = createSharedComposable(() => {
  const now = useNow({ interval: 60_000 })
  return computed(() => new Date(now.value).setHours(0, 0, 0, 0))
})
