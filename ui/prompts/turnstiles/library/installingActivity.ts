/*
 * Turns the store's list of pending installs into a count with title and icon, and gives undefined
 * once it is empty, so nothing is left to show.
 */
import type { EntryActivity } from '#ui/core/room.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useTurnstilesStore } from './turnstilesStore.ts'

/** How many ready-made turnstiles are still to be installed. */
export default function installingActivity(): EntryActivity | undefined {
  const count = useTurnstilesStore().bulkInstallPendingTurnstileIds.length
  return count
    ? { count, title: t('turnstileStudio.discover.pending', {}, count), subtitle: t('turnstileStudio.discover.installing'), icon: 'tabler:download' }
    : undefined
}
