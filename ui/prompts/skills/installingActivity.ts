/*
 * Turns the queue of a bulk install into an activity with its length, texts and icon, and answers
 * undefined once the queue is empty.
 */
import type { EntryActivity } from '#ui/core/room.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useSkillReposStore } from './hub/skillReposStore.ts'

/** How many skills are still to be installed. */
export default function installingActivity(): EntryActivity | undefined {
  const count = useSkillReposStore().bulkInstallPendingSkillIds.length
  return count ? { count, title: t('skills.hub.count', {}, count), subtitle: t('skills.hub.installing'), icon: 'tabler:download' } : undefined
}
