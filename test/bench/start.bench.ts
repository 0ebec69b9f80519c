import type { BenchRow } from './benchRow.ts'
import { makeHome, startProgram } from '#test/app/startProgram.ts'

/** From the start of the process to a window that answers, on a new and on a known data folder. */
export default async function (): Promise<BenchRow[]> {
  const { home, remove } = await makeHome()
  const rows: BenchRow[] = []
  for (const kind of ['first', 'warm']) {
    const { page, startTime, quit } = await startProgram({ home })
    const firstPaint = await page.evaluate(() => new Promise<number>((resolve) => {
      new PerformanceObserver(list => resolve(list.getEntriesByName('first-contentful-paint')[0]!.startTime)).observe({ type: 'paint', buffered: true })
    }))
    rows.push(
      { name: `${kind} start: desktop process ready for the window`, value: startTime, unit: 'ms' },
      { name: `${kind} start: page shows its first content`, value: firstPaint, unit: 'ms' },
    )
    await quit()
  }
  await remove()
  return rows
}
