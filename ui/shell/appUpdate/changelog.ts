/*
 * Opens the changelog address in a new tab, with a celebration awaited before the first opening. A
 * shared flag turns away a second call while an earlier one is still waiting.
 */
import { ref } from 'vue'
import { addressOf, hasAddress } from '#shared/addresses.ts'
import { useCelebrations } from '#ui/kit/celebrations/useCelebrations.ts'

const COLORS = ['#a786ff', '#fd8bbc', '#eca184', '#f8deb1']

export const hasChangelog = hasAddress('changelog')
export const isOpeningChangelog = ref(false)
let hasCelebrated = false

/** Celebrates the new version, once. */
export async function viewChangelog(): Promise<void> {
  if (isOpeningChangelog.value)
    return
  isOpeningChangelog.value = true
  if (!hasCelebrated)
    await useCelebrations().celebrate({ colors: COLORS })
  hasCelebrated = true
  window.open(addressOf('changelog'), '_blank', 'noopener')
  isOpeningChangelog.value = false
}
