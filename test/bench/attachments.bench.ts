/*
 * Measures how long a large text and a long PDF take from the drop to their row in the workspace's
 * database, and how long the page is blocked meanwhile. The program runs on a temporary home with
 * one stored chat, and both files go through the same function, one after the other.
 */
import type { Page } from 'playwright-core'
import type { BenchRow } from './benchRow.ts'
import { PDFDocument, StandardFonts } from 'pdf-lib'
import { makeHome, startProgram } from '#test/app/startProgram.ts'
import { fillWorkspace } from '#test/app/storedWorkspace.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'

const PAGES = 100
const TEXT_SIZE = 10 * 1024 * 1024

async function makePdf(): Promise<string> {
  const document = await PDFDocument.create()
  const font = await document.embedFont(StandardFonts.Helvetica)
  for (let number = 1; number <= PAGES; number++) {
    const page = document.addPage()
    // The last of the 45 lines sits at 780 - 44 * 16 = 76, still above the lower edge of the page.
    for (let line = 0; line < 45; line++)
      page.drawText(`Page ${number}, line ${line}: grey parrots live in the forests of Africa and eat seeds.`, { x: 40, y: 780 - line * 16, size: 11, font })
  }
  return document.saveAsBase64()
}

interface Measured { time: number, longestTask: number }

/** From the drop until the library has the file, and the longest time that the page was busy meanwhile. */
function dropFile(page: Page, name: string, { base64 = '', size = 0 }): Promise<Measured> {
  // This function runs in the page and sees only its arguments, which must be serialisable; that
  // is why the PDF comes as base64. The text repeats 12 characters, and repeat drops the fraction:
  // 10,485,760 bytes become 10,485,756.
  return page.evaluate(async ({ name, base64, size }) => {
    const file = new File([base64 ? Uint8Array.fromBase64(base64) : 'Many words. '.repeat(size / 12)], name)
    const dataTransfer = new DataTransfer()
    dataTransfer.items.add(file)
    const count = async () => {
      const { rows } = await desktopApi!.sendAndReceive('workspaceStorage:dbQuery', { dbPath: 'workspaces/default/vorn.cloud.db', sql: 'SELECT count(*) FROM attachments WHERE name = ?', params: [name], method: 'get' })
      return Number((rows as unknown[])[0])
    }
    // Waits, so that making the file is not measured, too.
    await new Promise(resolve => setTimeout(resolve, 500))
    let longestTask = 0
    const observer = new PerformanceObserver(list => list.getEntries().forEach(({ duration }) => longestTask = Math.max(longestTask, duration)))
    observer.observe({ type: 'longtask' })
    const start = performance.now()
    document.querySelector('textarea')!.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }))
    // The row is found by the file's name, so a name that was stored before would end the wait at
    // once. Polling makes the result late by 5 ms or a little more.
    while (await count() === 0)
      await new Promise(resolve => setTimeout(resolve, 5))
    const time = performance.now() - start
    // Long tasks are reported with a delay, and disconnecting too early would lose the last ones.
    // Browsers report them from 50 ms on, so 0 means that none was that long.
    await new Promise(resolve => setTimeout(resolve, 100))
    observer.disconnect()
    return { time, longestTask }
  }, { name, base64, size })
}

/** Files on their way into a chat. */
export default async function (): Promise<BenchRow[]> {
  const provider = await startOpenAICompatible()
  const { home, remove } = await makeHome()
  await fillWorkspace(home, ({ addProvider, addConversation }) => {
    addProvider(`${provider.address}/v1`, ['m-ok'])
    addConversation({ id: 'talk', title: 'Talk', model: 'm-ok', chats: { a: [{ id: 'a1', text: 'Hi' }] } })
  })
  const { page, quit } = await startProgram({ home })
  try {
    await page.goto(`${new URL(page.url()).origin}/c/t/talk`)
    await page.getByPlaceholder('Write a message').waitFor()
    // Lets the page settle, so that work from its start does not count as part of the first drop.
    await page.waitForTimeout(2000)
    const text = await dropFile(page, 'large.txt', { size: TEXT_SIZE })
    const pdf = await dropFile(page, 'long.pdf', { base64: await makePdf() })
    return [
      { name: 'a dropped text of 10 MB: ready to be sent', value: text.time, unit: 'ms', limit: 300 },
      { name: `a dropped PDF of ${PAGES} pages: ready to be sent`, value: pdf.time, unit: 'ms', limit: 3000 },
      { name: 'the page meanwhile: longest time without an answer', value: Math.max(text.longestTask, pdf.longestTask), unit: 'ms', limit: 50 },
    ]
  }
  finally {
    // The program has to end before its home is removed, as it still has files open there.
    await quit()
    await remove()
    await provider.stop()
  }
}
