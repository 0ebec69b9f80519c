import type { ChartData } from 'officeparser/slim'
import { onOneLine } from '../tableText.ts'

/** A curve of thousands of measured values would push all other text out of the prompt. */
const MOST_POINTS = 200

/** Texts by the number of their point: a chart keeps no empty points. */
type Cells = Map<number, string>
interface Column {
  name?: string
  cells: Cells
  /** A year stands above its first quarter alone. */
  isRepeated?: boolean
}

const cellsOf = (texts: string[], points?: number[]): Cells => new Map(texts.map((text, index) => [points?.[index] ?? index, text]))

/** To 15 digits: a sum of 8.2 may be kept as 8.200000000000001. */
function writeNumber(value: string, format = ''): string {
  const isShare = format.replace(/"[^"]*"|\\./g, '').includes('%')
  const number = Number(value) * (isShare ? 100 : 1)
  return Number.isNaN(number) ? value : `${Number(number.toPrecision(15))}${isShare ? '%' : ''}`
}

const pointsOf = (columns: Column[]): number[] => [...new Set(columns.flatMap(({ cells }) => [...cells.keys()]))].sort((a, b) => a - b)

/** A line for one in `step` points. */
function linesOf(columns: Column[], step: number): string[] {
  const points = pointsOf(columns)
  const written = columns.map(({ name = '', cells, isRepeated }) => {
    let above = ''
    return [name, ...points.map(point => above = cells.get(point) ?? (isRepeated ? above : '')).filter((_, index) => index % step === 0)]
  })
  return written[0]!.map((_, row) => written.map(texts => onOneLine(texts[row]!)).join('\t').trimEnd())
}

/** The numbers behind a chart, with a column for each series. */
export function chartTable({ title, xAxisTitle, yAxisTitle, axes, dataSets, labels, shownLabels = labels, labelIndexes, labelLevels = [] }: ChartData): string {
  const series = dataSets.map(({ name, axisIds, values, valueIndexes, formatCode }): Column => {
    const unit = axes?.find(({ id }) => id === axisIds?.[1])?.title
    return {
      name: [name, unit !== yAxisTitle && unit].filter(Boolean).join(', '),
      cells: cellsOf(values.map(value => writeNumber(value, formatCode)), valueIndexes),
    }
  })
  const labelColumn: Column = { name: xAxisTitle, cells: cellsOf(shownLabels, labelIndexes) }
  const outerLabels = labelLevels.slice(1).reverse().map((level): Column => ({ cells: cellsOf(level.labels, level.labelIndexes), isRepeated: true }))
  // In a cloud of points, each series has places of its own.
  const tables = dataSets.some(({ xValues }) => xValues)
    ? dataSets.map(({ xValues, xValueIndexes, bubbleSizes, bubbleSizeIndexes }, index): Column[] => [
        xValues ? { name: xAxisTitle, cells: cellsOf(xValues.map(value => writeNumber(value)), xValueIndexes) } : labelColumn,
        series[index]!,
        ...bubbleSizes ? [{ name: 'Size', cells: cellsOf(bubbleSizes, bubbleSizeIndexes) }] : [],
      ])
    : [[...outerLabels, labelColumn, ...series]]
  const step = Math.ceil(Math.max(1, ...tables.map(columns => pointsOf(columns).length)) / MOST_POINTS)
  const about = [title, yAxisTitle].filter(Boolean).join(', ')
  return [`Chart${step > 1 ? ` (one in ${step} points)` : ''}${about && `: ${onOneLine(about)}`}`, ...tables.flatMap(columns => linesOf(columns, step))]
    .filter(Boolean)
    .join('\n')
}
