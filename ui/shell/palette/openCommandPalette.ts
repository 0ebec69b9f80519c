/** The palette comes with its first use, or once the first screen stands. */
export async function openCommandPalette(): Promise<void> {
  const { useCommandPaletteStore } = await import('./commandPaletteStore.ts')
  useCommandPaletteStore().open()
}
