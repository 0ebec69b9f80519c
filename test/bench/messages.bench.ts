/*
 * Shows sample conversations on a test page and records how long the page is blocked in each
 * phase. The phases run one after the other in a single call inside the page: open a long
 * conversation, search it, scroll it, stream a reply, finish it, then show odd texts. They share
 * one variable for the longest task, which is set to zero before a phase and read after a pause,
 * because the browser reports long tasks with a delay.
 */
import type { MessagesPage, SampleMessage } from '#test/app/messagesPage/page.ts'
import type { BenchRow } from './benchRow.ts'
import { openMessagesPage } from '#test/testPages.ts'
import { markdownReply } from '#test/world/markdownReply.ts'

const LENGTH = 50_000
const TOKENS_PER_SECOND = 200
/**
 * 200 tokens of 4 characters are 800 characters a second, which the 50 updates a second below
 * split into steps of 16.
 */
const CHARACTERS_PER_TOKEN = 4
const SECONDS = 8
const MESSAGES = 3000
/** Every twentieth message is a long one. */
const LONG_LENGTH = 20_000

const ODD_LENGTH = 100_000
/**
 * Repeats the text past the wanted length and cuts it there, so the last copy may end in the
 * middle. Of `> ` it makes 50,000 copies on a single line.
 */
const fill = (text: string) => text.repeat(Math.ceil(ODD_LENGTH / text.length)).slice(0, ODD_LENGTH)
/** What someone pastes, or a model writes when it goes astray. */
const ODD_TEXTS = {
  'minified JSON': fill('{"id":1,"tags":["a","b"],"v":[1,2,[3]]},'),
  'pictures in pictures': '!['.repeat(16_000) + '](x)'.repeat(16_000),
  'emphasis without end': fill('*a_ '),
  'one long list': fill('- item word\n'),
  'one long table': `| a | b |\n|---|---|\n${fill('| 1 | 2 |\n')}`,
  'one long paragraph': fill('The quick brown **fox** runs. '),
  'short lines': fill('a\n'),
  'many fences': fill('```js\na\n```\n'),
  'quotes in quotes': fill('> '),
}

/** A conversation on the page: a long one, and a long reply at its end. */
export default async function (): Promise<BenchRow[]> {
  const { page, close } = await openMessagesPage()
  try {
    const reply = markdownReply.repeat(Math.ceil(LENGTH / markdownReply.length)).slice(0, LENGTH)
    // The function is sent to the page as source text and can't see the constants of this module,
    // so what it needs comes in as its argument.
    const measured = await page.evaluate(async ({ reply, messages, longLength, oddTexts, seconds, step }) => {
      const { showMessages, changeMessage, countMatches } = globalThis as unknown as MessagesPage
      const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))
      const frame = () => new Promise(requestAnimationFrame)
      let longest = 0
      // The browser reports only tasks over 50 ms. A value of 0 therefore means that none was that
      // long, and any task reported at all goes over a limit of 50.
      new PerformanceObserver((list) => {
        longest = Math.max(longest, ...list.getEntries().map(({ duration }) => duration))
      }).observe({ type: 'longtask' })

      // Each message is the only child of the one before, down to index 3,000. Messages 10, 30, 50
      // and so on get 20,000 characters, the others 900, cut from shifting places so that the
      // texts differ.
      const node = (index: number): SampleMessage => ({
        id: `m${index}`,
        role: index % 2 ? 'assistant' : 'user',
        content: [{ type: 'text', text: index % 20 === 10 ? reply.slice(index, index + longLength) : reply.slice(index * 10, index * 10 + 900) }],
        children: index < messages ? [node(index + 1)] : [],
      })
      // The clock includes building the messages. The second frame is awaited because the callback
      // of the first runs before anything is painted.
      const start = performance.now()
      showMessages([node(0)])
      await frame()
      await frame()
      const opening = performance.now() - start
      await wait(1500)
      const finding = await countMatches('invoice')

      const list = document.querySelector('.overflow-y-thin')!
      // Lets long tasks left from the search be reported before the variable is set to zero, or
      // they would count as scrolling.
      await wait(1500)
      longest = 0
      for (let turn = 0; turn < 100; turn++) {
        list.scrollBy(0, 400)
        await frame()
      }
      await wait(300)
      const whileScrolling = longest

      // The reply starts with all but the last 8 seconds: 50,000 - 8 × 16 × 50 = 43,600
      // characters. Updates thus meet a text that is already long.
      const from = reply.length - seconds * step * 50
      showMessages([{ id: 'u', content: [{ type: 'text', text: 'Hi' }], children: [{ id: 'a', role: 'assistant', extras: { isStreaming: true }, content: [{ type: 'text', text: reply.slice(0, from) }] }] }])
      await wait(3000)
      longest = 0
      // Makes 400 updates, from 43,600 to 49,984 characters. The last 16 arrive with the change
      // below that also ends the streaming.
      for (let end = from; end < reply.length; end += step) {
        changeMessage('a', { content: [{ type: 'text', text: reply.slice(0, end) }] })
        await wait(20)
      }
      const whileStreaming = longest
      longest = 0
      changeMessage('a', { content: [{ type: 'text', text: reply }], extras: { isStreaming: false } })
      await wait(4000)
      const atEnd = longest

      const odd: [string, number][] = []
      for (const [name, text] of Object.entries(oddTexts)) {
        // Set to zero once per text and not per role, so the row shows the worse of the two. The
        // nine texts take about a minute, with 3.5 seconds for each role.
        longest = 0
        for (const role of ['user', 'assistant'] as const) {
          showMessages([{ id: `${name} ${role}`, role, content: [{ type: 'text', text }] }])
          await wait(3500)
        }
        odd.push([name, longest])
      }
      return { opening, finding, whileScrolling, whileStreaming, atEnd, odd }
    }, { reply, messages: MESSAGES, longLength: LONG_LENGTH, oddTexts: ODD_TEXTS, seconds: SECONDS, step: TOKENS_PER_SECOND * CHARACTERS_PER_TOKEN / 50 })

    return [
      { name: `messages: a list of ${MESSAGES} on screen`, value: measured.opening, unit: 'ms', limit: 500 },
      { name: 'messages: the same searched for a word', value: measured.finding, unit: 'ms', limit: 300 },
      { name: 'messages: longest task (over 50 ms) while scrolling through them', value: measured.whileScrolling, unit: 'ms', limit: 50 },
      { name: 'messages: longest task (over 50 ms) while a 50 KB reply streams', value: measured.whileStreaming, unit: 'ms', limit: 50 },
      { name: 'messages: longest task (over 50 ms) at its end', value: measured.atEnd, unit: 'ms' },
      ...measured.odd.map(([name, value]) => ({ name: `messages: longest task (over 50 ms) for 100 KB of ${name}`, value, unit: 'ms', limit: 100 })),
    ]
  }
  finally {
    await close()
  }
}
