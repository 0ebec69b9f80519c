import type { MessagesPage, SampleMessage } from '#test/app/messagesPage/page.ts'
import type { BenchRow } from './benchRow.ts'
import { openMessagesPage } from '#test/renderingServer.ts'
import { markdownReply } from '#test/world/markdownReply.ts'

const LENGTH = 50_000
const TOKENS_PER_SECOND = 200
const CHARACTERS_PER_TOKEN = 4
const SECONDS = 8
const MESSAGES = 2000

/** A conversation on the page: a long one, and a long reply at its end. */
export default async function (): Promise<BenchRow[]> {
  const { page, close } = await openMessagesPage()
  try {
    const reply = markdownReply.repeat(Math.ceil(LENGTH / markdownReply.length)).slice(0, LENGTH)
    const measured = await page.evaluate(async ({ reply, messages, seconds, step }) => {
      const { showMessages, changeMessage } = globalThis as unknown as MessagesPage
      const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
      const frame = () => new Promise(requestAnimationFrame)
      let longest = 0
      new PerformanceObserver((list) => {
        longest = Math.max(longest, ...list.getEntries().map(({ duration }) => duration))
      }).observe({ type: 'longtask' })

      const node = (index: number): SampleMessage => ({
        id: `m${index}`,
        role: index % 2 ? 'assistant' : 'user',
        content: [{ type: 'text', text: reply.slice(index * 20, index * 20 + 900) }],
        children: index < messages ? [node(index + 1)] : [],
      })
      const start = performance.now()
      showMessages([node(0)])
      await frame()
      await frame()
      const opening = performance.now() - start

      const list = document.querySelector('.overflow-y-thin')!
      await wait(1500)
      longest = 0
      for (let turn = 0; turn < 100; turn++) {
        list.scrollBy(0, 400)
        await frame()
      }
      await wait(300)
      const whileScrolling = longest

      const from = reply.length - seconds * step * 50
      showMessages([{ id: 'u', content: [{ type: 'text', text: 'Hi' }], children: [{ id: 'a', role: 'assistant', extras: { isStreaming: true }, content: [{ type: 'text', text: reply.slice(0, from) }] }] }])
      await wait(3000)
      longest = 0
      for (let end = from; end < reply.length; end += step) {
        changeMessage('a', { content: [{ type: 'text', text: reply.slice(0, end) }] })
        await wait(20)
      }
      const whileStreaming = longest
      longest = 0
      changeMessage('a', { content: [{ type: 'text', text: reply }], extras: { isStreaming: false } })
      await wait(4000)
      return { opening, whileScrolling, whileStreaming, atEnd: longest }
    }, { reply, messages: MESSAGES, seconds: SECONDS, step: TOKENS_PER_SECOND * CHARACTERS_PER_TOKEN / 50 })

    return [
      { name: `messages: a list of ${MESSAGES} on screen`, value: measured.opening, unit: 'ms' },
      { name: 'messages: longest task (over 50 ms) while scrolling through them', value: measured.whileScrolling, unit: 'ms', limit: 50 },
      { name: 'messages: longest task (over 50 ms) while a 50 KB reply streams', value: measured.whileStreaming, unit: 'ms', limit: 50 },
      { name: 'messages: longest task (over 50 ms) at its end', value: measured.atEnd, unit: 'ms' },
    ]
  }
  finally {
    await close()
  }
}
