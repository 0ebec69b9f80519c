/*
 * Passes requests of the desktop process on to the appearance store: a mode is set directly, a
 * font action is looked up by its name.
 */
import { useAppearanceStore } from '#ui/kit/appearance/appearanceStore.ts'

/** What the application menu asks of the page. */
export function listenForMenuRequests(): void {
  const store = useAppearanceStore()
  const fontActions = { increase: store.increaseFontSize, decrease: store.decreaseFontSize, reset: store.resetFontSize }
  globalThis.desktopApi?.on('onRequestModeChange', (_, { mode }) => void store.setPreferredMode(mode))
  globalThis.desktopApi?.on('onRequestFontAdjustment', (_, { action }) => void fontActions[action]())
}
