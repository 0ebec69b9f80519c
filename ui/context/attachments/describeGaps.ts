import type { TextGaps } from '#shared/channels/knowledgeStore.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList, formatNumber } from '#ui/core/i18n/languageFormats.ts'

const MOST_NAMED = 5

/** What models do not get of documents, with the names of the documents unless there is only one. */
export function describeGaps(...gaps: (TextGaps | null | undefined)[]): string {
  const counts = (['pages', 'files'] as const).map(kind => ({ kind, count: gaps.reduce((sum, gap) => sum + (gap?.[kind] ?? 0), 0) }))
  const text = counts.filter(({ count }) => count > 0).map(({ kind, count }) => t(`attachments.gaps.${kind}`, { count: formatNumber(count) })).join(' · ')
  const names = gaps.length === 1 && gaps[0]?.isOwn ? [] : [...new Set(gaps.flatMap(gap => gap?.names ?? []))]
  return names.length > 0 ? t('noted', { text, note: formatList(names.slice(0, MOST_NAMED)) }) : text
}
