import { nextTick } from 'vue'
import { useShellSidebar } from '#ui/kit/studio/useShellSidebar.ts'

/** The palette comes with its first use, or once the first screen stands. */
export async function openCommandPalette(): Promise<void> {
  // A narrow window's sidebar covers the page, and most commands need a free page.
  useShellSidebar().hideMobileOverlay()
  await nextTick()
  const { useCommandPaletteStore } = await import('./commandPaletteStore.ts')
  useCommandPaletteStore().open()
}
