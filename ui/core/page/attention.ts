import { ref } from 'vue'

/** Whether a dialog or a menu is open: the keyboard belongs to it. */
export const isOverlayOpen = (): boolean => document.querySelector('[role=dialog], [role=menu]') !== null

/** Whether the cursor stands in a field, from which nothing may take the focus. */
export const isFieldInUse = (): boolean => Boolean(document.activeElement?.closest('input, textarea, [contenteditable]'))

/** The ids of the chats that have had the user's attention, the last one at the end. The field for a chat's prompt has the same id. */
const attendedIds = ref<string[]>([])

export function attendTo(id: string): void {
  attendedIds.value = [...attendedIds.value.filter(other => other !== id), id]
}

/** Of several chats, or of their fields, the one that had the user's attention last, else the first. */
export function lastAttended<T extends { id: string }>(all: readonly T[]): T | undefined {
  const turnOf = ({ id }: T) => attendedIds.value.indexOf(id)
  return all.toSorted((a, b) => turnOf(b) - turnOf(a))[0]
}
