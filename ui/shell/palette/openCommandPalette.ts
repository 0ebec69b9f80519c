import { nextTick } from 'vue'
import { useShellSidebar } from '#ui/kit/studio/useShellSidebar.ts'

/** The palette comes with its first use, or once the first screen stands. */
export async function openCommandPalette(): Promise<void> {
  // The narrow window's sidebar lies over the page, and most commands would wait for it to go.
  useShellSidebar().hideMobileOverlay()
  await nextTick()
  const { useCommandPaletteStore } = await import('./commandPaletteStore.ts')
  useCommandPaletteStore().open()
}
