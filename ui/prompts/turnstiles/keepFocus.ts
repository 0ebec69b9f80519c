import { nextTick } from 'vue'

const ROW = 'li > button, li[tabindex]'

/** Changes a list of rows. Who does it with the keyboard stays at the same button, or goes on at the row that takes the place. */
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
  // Its other buttons are drawn only now.
  await nextTick()
  if (row!.isConnected)
    row!.querySelector<HTMLElement>(`[aria-label="${CSS.escape(focused!.ariaLabel ?? '')}"]`)?.focus()
}
