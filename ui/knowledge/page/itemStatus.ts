import type { KnowledgeStackItemStatus } from '#ui/data/schema/knowledgeRecords.ts'
import type { QueuedItem } from '../composing/queuedItems.ts'

/** Their texts are `knowledgeStack.status.<status>`. */
export const STATUS_LOOKS: Record<KnowledgeStackItemStatus, { icon: string, iconClass: string }> = {
  completed: { icon: 'tabler:check', iconClass: 'text-success' },
  processing: { icon: 'tabler:progress', iconClass: 'animate-spin text-primary' },
  paused: { icon: 'tabler:player-pause', iconClass: 'text-warning' },
  pending: { icon: 'tabler:clock-pause', iconClass: 'text-yellow-600 dark:text-yellow-400' },
  draft: { icon: 'tabler:clock-pause', iconClass: 'text-yellow-600 dark:text-yellow-400' },
  needsReprocessing: { icon: 'tabler:refresh-dot', iconClass: 'text-orange-600 dark:text-orange-400' },
  error: { icon: 'tabler:alert-triangle', iconClass: 'text-error' },
  lockedTemporary: { icon: 'tabler:lock', iconClass: 'text-muted' },
  lockedPermanent: { icon: 'tabler:lock-off', iconClass: 'text-toned' },
  aborted: { icon: 'tabler:cancel', iconClass: 'text-error' },
}

const SETTLED: KnowledgeStackItemStatus[] = ['completed', 'lockedTemporary', 'lockedPermanent']

/** What a running compose says comes first. A source whose changes are ignored waits for nothing but a new index. */
export function shownStatus({ processingStatus = 'pending', watchMode, lockAfter }: QueuedItem, live?: KnowledgeStackItemStatus): KnowledgeStackItemStatus {
  if (watchMode === 'ignore' && !lockAfter)
    return SETTLED.includes(processingStatus) ? processingStatus : 'completed'
  return live ?? processingStatus
}
