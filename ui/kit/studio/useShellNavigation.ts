import type { NavigationTrack } from './navigationTracker.ts'
import { shallowRef } from 'vue'
import { useRouter } from 'vue-router'
import { trackTransition } from './navigationTracker.ts'

/** All studios share it. */
const track = shallowRef<NavigationTrack>({ previousRoute: '/', returnStack: [], lastTransition: '' })

function trackNavigation(from: string, to: string): void {
  track.value = trackTransition(track.value, from, to)
}

/** Gives every studio a way back to where the user was before. */
export function useShellNavigation() {
  const router = useRouter()
  return {
    trackNavigation,
    goBack: () => router.push(track.value.previousRoute),
  }
}
