/*
 * Settles which status a source shows and with which icon. shownStatus weighs the stored status
 * against what a running compose reports, and its answer is a key of STATUS_LOOKS, whose Record
 * type makes a status without a look a type error.
 */
import type { KnowledgeStackItemStatus } from '#ui/data/schema/knowledgeRecords.ts'
import type { QueuedItem } from '../composing/queuedItems.ts'

/** "empty" marks composed items in which search finds nothing. */
export type ShownStatus = KnowledgeStackItemStatus | 'empty'

/** Their texts are `knowledgeStack.status.<status>`. */
export const STATUS_LOOKS: Record<ShownStatus, { icon: string, iconClass: string }> = {
  completed: { icon: 'tabler:check', iconClass: 'text-success' },
  empty: { icon: 'tabler:circle-dashed', iconClass: 'text-muted' },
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

/**
 * The statuses that an ignored source keeps on show; any other turns into 'completed'.
 */
const SETTLED: KnowledgeStackItemStatus[] = ['completed', 'lockedTemporary', 'lockedPermanent']

/** What a running compose says comes first. A source whose changes are ignored waits for nothing but a new index. */
export function shownStatus({ processingStatus = 'pending', watchMode, lockAfter, isEmpty }: QueuedItem, live?: KnowledgeStackItemStatus): ShownStatus {
  const settledStatus = SETTLED.includes(processingStatus) ? processingStatus : 'completed'
  // With lockAfter set, even an ignored source shows the live status first, then the stored one.
  const status = watchMode === 'ignore' && !lockAfter ? settledStatus : live ?? processingStatus
  // This comes last, so that an ignored source with an error that is also empty shows 'empty', not
  // 'completed'.
  return status === 'completed' && isEmpty ? 'empty' : status
}
