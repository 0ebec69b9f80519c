import type { useCommandPaletteStore } from './commandPaletteStore.ts'
import { nextTick } from 'vue'
import { useShellSidebar } from '#ui/kit/studio/useShellSidebar.ts'

let usePalette: typeof useCommandPaletteStore | undefined

/**
 * The palette comes with its first use, or once the first screen stands. Even for a module that is there, `import`
 * answers only after the keys that already wait, and these would go to the field before: so its answer is kept.
 */
export async function loadCommandPalette(): Promise<typeof useCommandPaletteStore> {
  return usePalette ??= (await import('./commandPaletteStore.ts')).useCommandPaletteStore
}

export async function openCommandPalette(query = ''): Promise<void> {
  // A narrow window's sidebar covers the page, and most commands need a free page.
  useShellSidebar().hideMobileOverlay()
  await nextTick()
  const usePalette = await loadCommandPalette()
  usePalette().open(query)
}
