let opener: HTMLElement | null = null

/** Called with what had the keyboard before a menu takes it: its button, or the row that was clicked. */
export function rememberMenuOpener(element: Element | null | undefined): HTMLElement | null {
  opener = element instanceof HTMLElement ? element : null
  return opener
}

/** Where the keyboard goes after a dialog that was opened from a menu: the menu's entry is gone by then. */
export const menuOpener = (): HTMLElement | null => document.activeElement?.closest('[role="menu"]') ? opener : null
