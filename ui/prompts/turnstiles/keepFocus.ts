import { nextTick } from 'vue'

const ROW = 'li > button, li[tabindex]'

/** Changes a list of rows. The keyboard focus stays at the same button, or moves to the row that takes a removed one's place. */
export async function keepFocus(change: () => void): Promise<void> {
  const focused = document.activeElement
  const row = focused?.closest('li')
  const list = row?.parentElement
  const index = [...list?.children ?? []].indexOf(row!)
  change()
  await nextTick()
  if (!list || document.activeElement !== document.body)
    return
  const rows = [...list.querySelectorAll<HTMLElement>(ROW)]
  const stop = row!.isConnected ? rows.find(own => row!.contains(own)) : rows[Math.min(index, rows.length - 1)]
  stop?.focus()
  // The row's other buttons are drawn only once it has the focus.
  await nextTick()
  if (row!.isConnected)
    row!.querySelector<HTMLElement>(`[aria-label="${CSS.escape(focused!.ariaLabel ?? '')}"]`)?.focus()
}
