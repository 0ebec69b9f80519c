import type { TextGaps } from '#shared/channels/knowledgeStore.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatNumber } from '#ui/core/i18n/languageFormats.ts'

/** What models do not get of documents that have a text. */
export function describeGaps(...gaps: (TextGaps | null | undefined)[]): string {
  const counts = (['pages', 'files'] as const).map(kind => ({ kind, count: gaps.reduce((sum, gap) => sum + (gap?.[kind] ?? 0), 0) }))
  return counts.filter(({ count }) => count > 0).map(({ kind, count }) => t(`attachments.gaps.${kind}`, { count: formatNumber(count) })).join(' · ')
}
