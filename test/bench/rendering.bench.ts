/*
 * Feeds one long markdown reply to a real page and returns five timing rows. A short update times
 * the first visible text, a large one brings in the beginning, a loop then adds the rest by the
 * clock, and show() finishes with the whole text. The body of page.evaluate runs in the browser,
 * so its inputs travel as an argument and plain numbers come back. The variable longest gathers
 * long tasks and is read and reset between the streaming part and the end.
 */
import type { RenderingPage } from '#test/app/renderingPage/page.ts'
import type { BenchRow } from './benchRow.ts'
import { openRenderingPage } from '#test/testPages.ts'
import { markdownReply } from '#test/world/markdownReply.ts'

const LENGTH = 50_000
const TOKENS_PER_SECOND = 200
const CHARACTERS_PER_TOKEN = 4
/** The reply's beginning comes at once; its end, where every update costs most, at the model's pace. */
const STREAMED = 12_000

/** A long reply as it comes from a fast model. */
export default async function (): Promise<BenchRow[]> {
  const { page, close } = await openRenderingPage()
  try {
    const text = markdownReply.repeat(Math.ceil(LENGTH / markdownReply.length)).slice(0, LENGTH)
    const measured = await page.evaluate(async ({ text, streamed, charactersPerSecond }) => {
      const { update, show } = globalThis as unknown as RenderingPage
      const prose = document.querySelector('.prose')!
      const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
      let longest = 0
      const takeTasks = (entries: PerformanceEntryList) => {
        longest = Math.max(longest, ...entries.map(({ duration }) => duration))
      }
      const observer = new PerformanceObserver(list => takeTasks(list.getEntries()))

      const begin = performance.now()
      update(text.slice(0, 40))
      // The zero timeout gives the page a turn between checks; a loop without it would keep the
      // text from ever appearing.
      while (!prose.textContent)
        await wait(0)
      const firstWords = performance.now() - begin

      const from = text.length - streamed
      update(text.slice(0, from))
      // Lets the work of the large update finish before the observer starts, so that its tasks do
      // not count as streaming.
      await wait(3000)

      observer.observe({ type: 'longtask' })
      let growths = 0
      let length = 0
      const start = performance.now()
      // The position follows the clock, not the number of rounds: at 800 characters a second, one
      // second in gives 38,800 of 50,000. A slow page gets bigger steps, and the 12,000 characters
      // still take about 15 s.
      for (let at = from; at < text.length; at = from + (performance.now() - start) / 1000 * charactersPerSecond) {
        update(text.slice(0, at))
        await wait(5)
        const now = prose.textContent.length
        growths += now === length ? 0 : 1
        length = now
      }
      const seconds = (performance.now() - start) / 1000
      // Fetches entries that are queued but not yet handed to the callback; they would otherwise
      // be counted for the final show().
      takeTasks(observer.takeRecords())
      const whileStreaming = longest

      longest = 0
      const endStart = performance.now()
      await show(text)
      const end = performance.now() - endStart
      await wait(100)
      takeTasks(observer.takeRecords())
      return { firstWords, growths: growths / seconds, whileStreaming, end, atEnd: longest }
    }, { text, streamed: STREAMED, charactersPerSecond: TOKENS_PER_SECOND * CHARACTERS_PER_TOKEN })

    return [
      { name: 'rendering: first words of a reply on screen', value: measured.firstWords, unit: 'ms', limit: 100 },
      { name: 'rendering: time between growths of a 50 KB reply', value: 1000 / measured.growths, unit: 'ms', limit: 125 },
      { name: 'rendering: longest task (over 50 ms) while it streams', value: measured.whileStreaming, unit: 'ms', limit: 50 },
      { name: 'rendering: the whole reply with colours and diagrams', value: measured.end, unit: 'ms' },
      { name: 'rendering: longest task (over 50 ms) of that', value: measured.atEnd, unit: 'ms' },
    ]
  }
  finally {
    await close()
  }
}
