let opener: HTMLElement | null = null

/** Called with the element that had the focus before a menu or the command palette opens: its button, or the row that was clicked. */
export function rememberMenuOpener(element: Element | null | undefined): HTMLElement | null {
  opener = element instanceof HTMLElement ? element : null
  return opener
}

/** Where the focus goes after a dialog that a menu or the command palette has opened: the chosen entry is gone by then. */
export const menuOpener = (): HTMLElement | null => document.activeElement?.closest('[role="menu"], [data-command-palette]') ? opener : null
