import { useIntervalFn } from '@vueuse/core'
import { ref, watch } from 'vue'

/** The time, renewed each second while somebody needs it. */
export function useSeconds(isNeeded: () => boolean) {
  const now = ref(Date.now())
  const renew = () => (now.value = Date.now())
  const clock = useIntervalFn(renew, 1000, { immediate: false })
  watch(isNeeded, (isNow) => {
    renew()
    if (isNow)
      clock.resume()
    else
      clock.pause()
  }, { immediate: true })
  return now
}
