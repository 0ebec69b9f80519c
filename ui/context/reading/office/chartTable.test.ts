/*
 * Checks the exact text that chartTable writes for small charts, where tabs part the columns and
 * line breaks the rows, and then how it thins out a long curve.
 */
import { expect, it } from 'vitest'
import { chartTable } from './chartTable.ts'

const series = (name: string, values: string[], more = {}) => ({ name, values, pointLabels: [], ...more })

// In the first case the points are 0, 1 and 2, but the labels stand at 0 and 2 alone, so the row
// of 8.2 begins with an empty cell. Empty cells at the end of a row are trimmed, hence no tab
// after "July\t7".
it.each([
  ['gaps at their places', { labels: ['May', 'July'], labelIndexes: [0, 2], dataSets: [series('A', ['8.200000000000001', '7'], { valueIndexes: [1, 2] }), series('B', ['5'], { valueIndexes: [0] })] }, 'Chart\n\tA\tB\nMay\t\t5\n\t8.2\nJuly\t7'],
  ['shares, but not where the sign is only written behind', { labels: [], dataSets: [series('A', ['0.07'], { formatCode: '0%' }), series('B', ['7'], { formatCode: '0"%"' })] }, 'Chart\n\tA\tB\n\t7%\t7'],
  ['years above their quarters', { labels: ['Q1', 'Q2', 'Q1'], labelLevels: [{ labels: ['Q1', 'Q2', 'Q1'] }, { labels: ['2025', '2026'], labelIndexes: [0, 2] }], dataSets: [series('A', ['1', '2', '3'])] }, 'Chart\n\t\tA\n2025\tQ1\t1\n2025\tQ2\t2\n2026\tQ1\t3'],
  ['series with places of their own', { labels: ['1'], xAxisTitle: 's', dataSets: [series('A', ['5'], { xValues: ['1'] }), series('B', ['6'], { xValues: ['2'] })] }, 'Chart\ns\tA\n1\t5\ns\tB\n2\t6'],
  ['two scales', { labels: ['May'], title: 'Sales', yAxisTitle: '€', axes: [{ id: 'y', kind: 'value' as const, title: '€' }, { id: 'z', kind: 'value' as const, title: 'tons' }], dataSets: [series('A', ['5'], { axisIds: ['x', 'y'] }), series('B', ['6'], { axisIds: ['x', 'z'] })] }, 'Chart: Sales, €\n\tA\tB, tons\nMay\t5\t6'],
])('writes the numbers of a chart: %s', (_, chart, expected) => {
  expect(chartTable({ rawTexts: [], ...chart })).toBe(expected)
})

it('leaves points out of long curves', () => {
  const values = Array.from({ length: 2500 }, (_, index) => String(index))
  const lines = chartTable({ rawTexts: [], labels: values, dataSets: [series('A', values)] }).split('\n')
  expect(lines).toMatchObject({ 0: 'Chart (one in 13 points)', 3: '13\t13', length: 195 })
})
