/** Whether a dialog or a menu is open: the keyboard belongs to it. */
export const isOverlayOpen = (): boolean => document.querySelector('[role=dialog], [role=menu]') !== null

/** Whether the cursor stands in a field, from which nothing may take the focus. */
export const isFieldInUse = (): boolean => Boolean(document.activeElement?.closest('input, textarea, [contenteditable]'))
