/*
 * Turns the metrics of a reply into labelled, formatted figures, compared with the reply before it
 * where there is one. A table describes each kind of figure: how to read it, how to format it and,
 * for some, which direction is better. responseFigures runs both sets of metrics through that
 * table, so its results keep the table's order and a new kind needs only a new entry.
 */
import type { ResponseMetrics, ResponseMetricsInfo } from '#ui/data/schema/messageRecords.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useNumberFormats } from '#ui/kit/format/numbers.ts'

/** One figure of a reply, beside that of the reply before it. */
export interface ResponseFigure {
  id: string
  label: string
  icon: string
  stat: string
  previousStat?: string
  /** Only of figures that can be better or worse. */
  change?: string
  isBetter?: boolean
}

interface FigureKind {
  id: string
  label: string
  icon: string
  /**
   * Undefined leaves the figure out; the same reader serves the current and the previous metrics.
   */
  read: (metrics: ResponseMetrics) => number | undefined
  format: (value: number) => string
  /**
   * Without it a figure still shows its previous value, but no change and no verdict.
   */
  better?: 'higher' | 'lower'
}

const { getCommaSeperatedNotation: grouped, formatDecimal } = useNumberFormats()
const tokens = (value: number) => t('responseMetrics.tokens', { count: grouped(value) })
export const formatSeconds = (value: number): string => t('responseMetrics.seconds', { count: formatDecimal(value) })

const KINDS: FigureKind[] = [
  // A speed of 0 means that the provider counted no tokens.
  {
    id: 'tokensPerSec',
    label: 'responseMetrics.speed',
    icon: 'tabler:bolt',
    read: ({ tokensPerSec }) => tokensPerSec || undefined,
    // Differences pass through here too, so a gain of 3 tokens per second reads 3.0 while a speed
    // of 41.2 reads 41.
    format: value => t('responseMetrics.tokensPerSecond', { count: value < 10 ? formatDecimal(value, 1) : Math.round(value) }),
    better: 'higher',
  },
  {
    id: 'timeToFirstResponseInSec',
    label: 'responseMetrics.timeToFirstToken',
    icon: 'tabler:clock',
    read: ({ timeToFirstResponseInSec }) => timeToFirstResponseInSec,
    format: formatSeconds,
    better: 'lower',
  },
  { id: 'completionTokens', label: 'responseMetrics.outputTokens', icon: 'tabler:arrow-up', read: ({ completionTokens }) => completionTokens, format: tokens },
  { id: 'promptTokens', label: 'responseMetrics.inputTokens', icon: 'tabler:arrow-down', read: ({ promptTokens }) => promptTokens, format: tokens },
  {
    id: 'totalTokens',
    label: 'responseMetrics.totalTokens',
    icon: 'tabler:sum',
    // Both counts are needed, since a sum with one missing would pass for a total.
    read: ({ promptTokens, completionTokens }) => promptTokens === undefined || completionTokens === undefined ? undefined : promptTokens + completionTokens,
    format: tokens,
  },
]

/** Figures that can stand beside the button, in the order in which the user steps through them. */
export const DISPLAY_TYPES = KINDS.map(({ id }) => id)

export function responseFigures(info: ResponseMetricsInfo | null | undefined): ResponseFigure[] {
  return KINDS.flatMap(({ id, label, icon, read, format, better }) => {
    const value = info?.current ? read(info.current) : undefined
    // Also stops NaN and infinite values, which are numbers by type.
    if (typeof value !== 'number' || !Number.isFinite(value))
      return []
    const previous = info?.previous ? read(info.previous) : undefined
    const figure: ResponseFigure = { id, label: t(label), icon, stat: format(value) }
    // With nothing to compare, the figure stands alone, without the optional fields.
    if (typeof previous !== 'number' || !Number.isFinite(previous))
      return [figure]
    const difference = value - previous
    // The change is shown without its sign, so isBetter alone carries the direction: 0.5 s after
    // 0.25 s gives 0.25 s and false, as lower is better there. Equal values get neither field.
    return [{
      ...figure,
      previousStat: format(previous),
      ...better && difference !== 0 && { change: format(Math.abs(difference)), isBetter: better === (difference > 0 ? 'higher' : 'lower') },
    }]
  })
}
