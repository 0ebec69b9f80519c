const ROW = '[role="menuitem"], [role="menuitemcheckbox"]'
const BUTTON = '[role="button"]'

/**
 * Leads the keyboard to the buttons inside of a menu row: the arrow towards the row's end goes into them, Enter presses.
 * To be called before the menu hears the key. F2 and Delete press the buttons that name them, from anywhere in the row.
 */
export function handleRowButtonKey(event: KeyboardEvent): void {
  const target = event.target as HTMLElement
  const row = target.closest<HTMLElement>(ROW)
  if (!row)
    return
  const buttons = [...row.querySelectorAll<HTMLElement>(BUTTON)]
  const index = buttons.indexOf(target)
  const [forth, back] = getComputedStyle(row).direction === 'rtl' ? ['ArrowLeft', 'ArrowRight'] : ['ArrowRight', 'ArrowLeft']

  if (event.key === 'F2' || event.key === 'Delete')
    return row.querySelector<HTMLElement>(`[data-menu-key="${event.key}"]`)?.click()
  if (event.key === forth && buttons.length && row.getAttribute('aria-haspopup') !== 'menu')
    buttons[Math.min(index + 1, buttons.length - 1)]!.focus()
  else if (event.key === back && index >= 0)
    (buttons[index - 1] ?? row).focus()
  else if ((event.key === 'Enter' || event.key === ' ') && index >= 0)
    target.click()
  else if (index >= 0 && event.key.startsWith('Arrow'))
    return row.focus() // The focus returns to the row, and the menu handles the key.
  else
    return
  event.preventDefault()
  event.stopPropagation()
}
