import type { TextGaps } from '#shared/channels/knowledgeStore.ts'
import type { KnowledgeStackItemStatus } from '#ui/data/schema/knowledgeRecords.ts'
import type { QueuedItem } from '../composing/queuedItems.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNotes, formatNumber } from '#ui/core/i18n/languageFormats.ts'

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

/** What search will not find of a source that is composed. */
export const describeGaps = (gaps?: TextGaps | null): string => formatNotes((['pages', 'files'] as const).map(kind => gaps?.[kind] && t(`knowledgeStack.gaps.${kind}`, { count: formatNumber(gaps[kind]) })))
