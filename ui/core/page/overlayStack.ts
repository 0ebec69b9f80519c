import { computed, shallowRef } from 'vue'

interface OverlayInfo { name: string, type: string }
export type OverlayHandle = Readonly<OverlayInfo>

const open = shallowRef<readonly OverlayHandle[]>([])

/** What lies over the page, the newest on top. Escape closes only the top one. */
export function useOverlayStack() {
  return {
    registerOverlay(info: OverlayInfo): OverlayHandle {
      // Frozen, so that no reactive state wraps it and it stays the same object.
      const handle = Object.freeze({ ...info })
      open.value = [...open.value, handle]
      return handle
    },
    unregisterOverlay(handle: OverlayHandle): void {
      open.value = open.value.filter(other => other !== handle)
    },
    isTopOverlay: (handle: OverlayHandle) => open.value.at(-1) === handle,
    hasAnyOverlays: () => open.value.length > 0,
    stackSize: computed(() => open.value.length),
    /** Overlays that cover the page; a panel stands beside it. */
    coveringCount: computed(() => open.value.filter(({ type }) => type !== 'panel').length),
  }
}
