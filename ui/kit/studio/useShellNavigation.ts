import type { NavigationTrack } from './navigationTracker.ts'
import { computed, shallowRef } from 'vue'
import { useRouter } from 'vue-router'
import { studioOf, trackTransition } from './navigationTracker.ts'

/** One for the whole page. */
const track = shallowRef<NavigationTrack>({ previousRoute: '/', returnStack: [], lastTransition: '' })

function trackNavigation(from: string, to: string): void {
  track.value = trackTransition(track.value, from, to)
}

/** Gives every studio a way back to where the user was before. */
export function useShellNavigation() {
  const router = useRouter()
  const previousRoute = computed(() => track.value.previousRoute)
  return {
    previousRoute,
    trackNavigation,
    goBack: () => router.push(previousRoute.value),
    goHistoryBack: () => router.back(),
    goHistoryForward: () => router.forward(),
    isTwoPanelRoute: (path: string): boolean => studioOf(path) !== undefined,
  }
}
