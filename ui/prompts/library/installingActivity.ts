/*
 * Turns the store's list of pending prompts into an activity with a count, texts and an icon, or
 * into undefined once the list is empty.
 */
import type { EntryActivity } from '#ui/core/room.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { usePromptsLibraryStore } from './promptsLibraryStore.ts'

/** How many prompts of the catalogue are still to be installed. */
export default function installingActivity(): EntryActivity | undefined {
  const count = usePromptsLibraryStore().bulkInstallPendingPromptIds.length
  return count
    ? {
        count,
        title: t('promptsLibrary.discover.bulkInstall.count', {}, count),
        subtitle: t('promptsLibrary.discover.bulkInstall.installing'),
        icon: 'tabler:download',
      }
    : undefined
}
