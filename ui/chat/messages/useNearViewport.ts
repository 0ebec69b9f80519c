import type { ShallowRef } from 'vue'
import { onBeforeUnmount, onMounted, ref } from 'vue'
import { watchNearness } from './nearness.ts'

const TWO_SCREENS = '200% 0px'
interface Arrival { distance: number, show: () => void }

const arrivals = new Set<Arrival>()
let isWorking = false

/** Shows what has come near one by one, the nearest first; input and drawing go in between. */
async function work(): Promise<void> {
  if (isWorking)
    return
  isWorking = true
  while (arrivals.size > 0) {
    const next = [...arrivals].reduce((a, b) => b.distance < a.distance ? b : a)
    arrivals.delete(next)
    next.show()
    await new Promise(resolve => setTimeout(resolve))
  }
  isWorking = false
}

/** Whether an element has ever been near the visible part of its list. */
export function useNearViewport(element: Readonly<ShallowRef<HTMLElement | null>>, isNearFromStart: boolean) {
  const isNear = ref(isNearFromStart)
  let stop = () => {}

  onMounted(() => {
    if (isNear.value || !element.value)
      return
    const arrival: Arrival = {
      distance: 0,
      show() {
        isNear.value = true
        stop()
      },
    }
    const stopWatching = watchNearness(element.value, TWO_SCREENS, (isNearNow, distance) => {
      arrival.distance = distance
      if (isNearNow)
        arrivals.add(arrival)
      else
        arrivals.delete(arrival)
      void work()
    })
    stop = () => {
      stopWatching()
      arrivals.delete(arrival)
    }
  })
  onBeforeUnmount(() => stop())
  return isNear
}
