let opener: HTMLElement | null = null

/** Called with what had the keyboard before a menu or the command palette takes it: its button, or the row that was clicked. */
export function rememberMenuOpener(element: Element | null | undefined): HTMLElement | null {
  opener = element instanceof HTMLElement ? element : null
  return opener
}

/** Where the keyboard goes after a dialog that was opened from there: what was chosen is gone by then. */
export const menuOpener = (): HTMLElement | null => document.activeElement?.closest('[role="menu"], [data-command-palette]') ? opener : null
