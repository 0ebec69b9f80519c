import type { EChartsCoreOption } from 'echarts/core'
import type { ChartTheme } from '#ui/kit/chartTheme.ts'
import { formatDate } from '#ui/core/i18n/languageFormats.ts'
import { useDateFormats } from '#ui/kit/format/dateTime.ts'

/** What a chart tells of a series under the pointer. */
export interface TooltipItem { name: string, seriesName: string, value: number, color: string }

/** From here on a day is hardly wider than a pixel. */
const MANY_DAYS = 200
/** To draw more would hold up the page: they are joined to months. */
const MOST_DAYS = 400

export const formatDay = useDateFormats().getShortMonthDayAndYear

export const textStyle = ({ label, font, scale }: ChartTheme) => ({ color: label, fontFamily: font, fontSize: 11 * scale })

export function tooltipLook(theme: ChartTheme) {
  return {
    backgroundColor: theme.floating,
    borderColor: theme.line,
    padding: [6, 10],
    textStyle: { ...textStyle(theme), fontSize: 12 * theme.scale, color: theme.ink },
    confine: true,
  }
}

const monthOf = (date: Date) => date.getFullYear() * 12 + date.getMonth()
/** The first day that there is of each month. */
const isLabelled = (days: Date[]) => (index: number) => index > 0 && monthOf(days[index]!) !== monthOf(days[index - 1]!)

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0)
export const average = (values: number[]) => sum(values) / values.length

interface DayChartOptions {
  axis: (value: number) => string
  tooltip?: (value: number) => string
  /** Makes one value of those of several days. */
  join?: (values: number[]) => number
}

function joinToMonths<Series extends { data: number[] }>(days: Date[], series: Series[], join: (values: number[]) => number) {
  const months = [...Map.groupBy(days.keys(), index => monthOf(days[index]!)).values()]
  return {
    names: months.map(([first]) => formatDate(days[first!]!, { month: 'short', year: 'numeric' })),
    series: series.map(one => ({ ...one, data: months.map(indexes => join(indexes.map(index => one.data[index]!))) })),
  }
}

/** What all charts over days have in common: no frame, a few faint lines, labels that never touch. */
export function dayChart(
  theme: ChartTheme,
  days: Date[],
  ofDays: { data: number[] }[],
  { axis, tooltip = axis, join = sum }: DayChartOptions,
): EChartsCoreOption {
  const isJoined = days.length > MOST_DAYS
  const { names, series } = isJoined ? joinToMonths(days, ofDays, join) : { names: days.map(formatDay), series: ofDays }
  return {
    animation: false,
    grid: { top: 8, right: 8, bottom: 24 * theme.scale, left: 48 * theme.scale },
    tooltip: {
      ...tooltipLook(theme),
      trigger: 'axis',
      axisPointer: { lineStyle: { color: theme.label, width: 1 } },
      valueFormatter: (value: unknown) => tooltip(Number(value)),
    },
    xAxis: {
      type: 'category',
      data: names,
      axisLine: { lineStyle: { color: theme.line } },
      axisTick: { show: false },
      axisLabel: { ...textStyle(theme), hideOverlap: true, ...days.length > MANY_DAYS && !isJoined && { interval: isLabelled(days) } },
    },
    yAxis: { type: 'value', splitNumber: 3, splitLine: { lineStyle: { color: theme.line, width: 0.5 } }, axisLabel: { ...textStyle(theme), formatter: axis } },
    series,
  }
}

/** A smooth line over the days. A single day has no line, so it shows its point. */
export function lineSeries({ accent }: ChartTheme, name: string, values: number[]) {
  return {
    name,
    type: 'line',
    data: values,
    smooth: 0.3,
    smoothMonotone: 'x',
    showSymbol: values.length === 1,
    symbol: 'circle',
    symbolSize: 7,
    lineStyle: { width: values.length > MANY_DAYS ? 1 : 1.5 },
    color: accent,
    areaStyle: { opacity: 0.08 },
  }
}

/** One bar a day, stacked with those of the other series. Where there are many, they touch. */
export function barSeries(name: string, values: number[], color: string) {
  return { name, type: 'bar', stack: 'day', data: values, color, barMaxWidth: 28, barCategoryGap: values.length > MANY_DAYS ? 0 : '25%' }
}
