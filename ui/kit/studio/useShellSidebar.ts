/*
 * Holds one sidebar state for all callers, since `createGlobalState` runs the setup once. The
 * window width decides which of two independent flags `toggleSidebar` switches.
 */
import { createGlobalState, useLocalStorage, useWindowSize } from '@vueuse/core'
import { computed, ref } from 'vue'

const NARROW_BELOW = 768

/** The main sidebar: folded away on a wide window, laid over the page on a narrow one. */
export const useShellSidebar = createGlobalState(() => {
  // The folded state is kept in local storage and outlasts a reload; the overlay starts hidden
  // each time.
  const isCollapsed = useLocalStorage('shell-sidebar-collapsed', false)
  const isMobileOverlayVisible = ref(false)
  const { width } = useWindowSize()
  // A width of 767 is narrow, 768 is wide.
  const isMobile = computed(() => width.value < NARROW_BELOW)

  function hideMobileOverlay(): void {
    isMobileOverlayVisible.value = false
  }

  function toggleSidebar(): void {
    const flag = isMobile.value ? isMobileOverlayVisible : isCollapsed
    flag.value = !flag.value
  }

  function closeAfterNavigation(): void {
    if (isMobile.value)
      hideMobileOverlay()
  }

  return {
    isCollapsed,
    isMobile,
    isMobileOverlayVisible,
    isSidebarVisible: computed(() => !isCollapsed.value && !isMobile.value),
    closeAfterNavigation,
    hideMobileOverlay,
    toggleSidebar,
  }
})
