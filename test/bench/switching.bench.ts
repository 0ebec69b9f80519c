/*
 * Measures two things in the real program: how long a click in the sidebar takes to show another
 * conversation, and how long a typed letter waits while a model answers in the split beside it.
 * The workspace is filled before the program starts, with two long conversations and one that has
 * two empty splits. The switches come first, the typing last, and the finally block ends the
 * program before it removes its home folder.
 */
import type { Page } from 'playwright-core'
import type { StoredMessage } from '#test/app/storedWorkspace.ts'
import type { BenchRow } from './benchRow.ts'
import { makeHome, startProgram } from '#test/app/startProgram.ts'
import { fillWorkspace } from '#test/app/storedWorkspace.ts'
import { markdownReply } from '#test/world/markdownReply.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'

const MESSAGES = 40
const SWITCHES = 10
const REPLY_LENGTH = 1500
const TITLES = ['First long talk', 'Second long talk']
const TWO_SPLITS = 'Side by side'

/**
 * These words appear as the whole text of the last message, and switchTo recognises the
 * conversation by them.
 */
const lastWords = (title: string) => `The end of ${title}`

function longTalk(title: string): StoredMessage[] {
  // Each message names the one before it as its parent, so the 40 form a single chain. Even
  // positions are questions, odd ones replies cut to 1,500 characters, and position 39 holds the
  // last words instead of a reply.
  return Array.from({ length: MESSAGES }, (_, at) => ({
    id: `${title} ${at}`,
    parent: at ? `${title} ${at - 1}` : undefined,
    text: at === MESSAGES - 1 ? lastWords(title) : at % 2 ? markdownReply.slice(0, REPLY_LENGTH) : `Question ${at} of ${title}`,
  }))
}

/** Measures the time from the click in the sidebar to the frame that shows the end of the other conversation. */
function switchTo(page: Page, title: string): Promise<number> {
  return page.evaluate(async ({ title, words }) => {
    const frame = () => new Promise(requestAnimationFrame)
    // Being in the document is not enough: the message must have a height and its top must lie
    // inside the window. The title within the words keeps the other conversation from matching.
    const isShown = () => [...document.querySelectorAll('.prose')].some((text) => {
      const { top, height } = text.getBoundingClientRect()
      return text.textContent.trim() === words && height > 0 && top > 0 && top < innerHeight
    })
    const entry = [...document.querySelectorAll<HTMLElement>('aside [role=treeitem]')].find(item => item.textContent.trim() === title)!
    const start = performance.now()
    entry.click()
    while (!isShown())
      await frame()
    // The check runs before its frame is painted, so one more frame passes before the time is
    // taken.
    await frame()
    return performance.now() - start
  }, { title, words: lastWords(title) })
}

/** The longest wait from a key to the frame with its letter, while the other split is answered. */
async function typeWhileStreaming(page: Page): Promise<number> {
  await page.locator('aside [role=treeitem]', { hasText: TWO_SPLITS }).last().click()
  await page.locator('#busy').fill('Write')
  await page.locator('#busy').press('Enter')
  await page.locator('#split-busy .prose').nth(1).waitFor()
  // The handle keeps the array in the page. It comes back at once, while the listener goes on
  // filling the array, and jsonValue copies it out after the typing.
  const waits = await page.evaluateHandle(() => {
    const waits: number[] = []
    // The time counts from the event's own timestamp, so a key that waits behind a busy thread is
    // charged for that wait too.
    document.addEventListener('keydown', ({ timeStamp }) => requestAnimationFrame(() => {
      // A message comes after the frame has been laid out and painted.
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => waits.push(performance.now() - timeStamp)
      port2.postMessage(undefined)
    }), { capture: true })
    return waits
  })
  await page.locator('#quiet').click()
  // Typing goes on for as long as a Stop button is visible, so the letters fall into the time of
  // the answer.
  while (await page.getByRole('button', { name: 'Stop' }).isVisible())
    await page.keyboard.type('More words. ', { delay: 40 })
  return Math.max(...await waits.jsonValue())
}

/** What every user does all day, in the real program: go from one conversation to the other, write while a model answers. */
export default async function (): Promise<BenchRow[]> {
  const provider = await startOpenAICompatible()
  const { home, remove } = await makeHome()
  await fillWorkspace(home, ({ addProvider, addConversation }) => {
    addProvider(`${provider.address}/v1`, ['m-markdown'])
    for (const title of TITLES)
      addConversation({ id: title, title, model: 'm-markdown', chats: { [`${title} chat`]: longTalk(title) } })
    addConversation({ id: TWO_SPLITS, title: TWO_SPLITS, model: 'm-markdown', chats: { quiet: [], busy: [] } })
  })
  const { page, quit } = await startProgram({ home })
  try {
    await page.waitForSelector('aside [role=treeitem]')
    await page.waitForTimeout(1000)
    const times: number[] = []
    for (let turn = 0; turn < SWITCHES; turn++) {
      times.push(await switchTo(page, TITLES[turn % 2]!))
      await page.waitForTimeout(1000)
    }
    // The first two of the ten switches open each conversation for the first time; the other eight
    // return to one already shown.
    const warm = times.slice(TITLES.length)
    return [
      { name: `a conversation of ${MESSAGES} messages: shown for the first time`, value: Math.max(...times.slice(0, TITLES.length)), unit: 'ms', limit: 150 },
      { name: 'the same: longest way back to it', value: Math.max(...warm), unit: 'ms', limit: 150 },
      { name: 'a letter in the composer while another split streams: longest wait', value: await typeWhileStreaming(page), unit: 'ms', limit: 50 },
    ]
  }
  finally {
    await quit()
    await remove()
    await provider.stop()
  }
}
