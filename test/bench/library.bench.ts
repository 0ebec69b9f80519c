/*
 * Starts the real program twice on one temporary home. The first run creates the workspace and
 * tells where its data lies; once it has quit, the database is filled directly, and the second run
 * is the one measured. Opening is timed inside the page, while the scrolling is judged by its
 * longest frame, since a single slow frame is what a user notices.
 */
import type { Page } from 'playwright-core'
import type { BenchRow } from './benchRow.ts'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { makeHome, startProgram } from '#test/app/startProgram.ts'
import { longestFrame } from './longestFrame.ts'

const ITEMS = 10_000
const PICTURE = Buffer.from('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAQAAAC1HAwCAAAAC0lEQVR42mP8/x8AAwMCAO+ip1sAAAAASUVORK5CYII=', 'base64')
const DESCRIPTION = 'A review of the outage: timeline, cause, what customers noticed, and seven follow-ups with owners. '

function fill(workspace: string): void {
  const db = new DatabaseSync(join(workspace, 'vorn.cloud.db'))
  const item = db.prepare('INSERT INTO attachments (id, type, name, fileId, metadata, shortDescription, longDescription, tags, processingStatus) VALUES (?, ?, ?, ?, ?, ?, ?, ?, \'processed\')')
  db.exec('BEGIN')
  for (let at = 0; at < ITEMS; at++) {
    // Every fourth item is a picture, 2,500 of 10,000. Their numbers are multiples of 4, so `at %
    // 40` gives ten file names, from `0.png` to `36.png`: item 44 uses `4.png`. The loop at the
    // end writes just these ten files.
    const isPicture = at % 4 === 0
    item.run(`item-${at}`, isPicture ? 'image' : 'document', isPicture ? `Picture ${at}.png` : `Report ${at}.pdf`, isPicture ? `${at % 40}.png` : 'text', JSON.stringify({ type: isPicture ? 'image/png' : 'application/pdf', size: at * 100 }), `What report ${at} says`, DESCRIPTION.repeat(3), JSON.stringify(['outage', `area ${at % 50}`]))
  }
  db.exec('COMMIT')
  db.close()
  mkdirSync(join(workspace, 'attachments'), { recursive: true })
  for (let at = 0; at < 40; at += 4)
    writeFileSync(join(workspace, 'attachments', `${at}.png`), PICTURE)
}

/** Measures the time from the click on the area to the frame that shows its first items. */
function open(page: Page): Promise<number> {
  // Runs in the page as a whole, so that no messages between the driver and the browser are part
  // of the time.
  return page.evaluate(async () => {
    const entry = [...document.querySelectorAll<HTMLElement>('aside button, aside a')].find(button => button.textContent?.includes('Context Studio') || button.ariaLabel === 'Context Studio')!
    const start = performance.now()
    entry.click()
    while (!document.querySelector('main [data-row]'))
      await new Promise(requestAnimationFrame)
    // A frame callback runs before its frame is painted. Waiting for one more lets the frame with
    // the first rows reach the screen before the clock stops.
    await new Promise(requestAnimationFrame)
    return performance.now() - start
  })
}

function scroll(page: Page, step: number) {
  // Finds the element that scrolls by its shape: a `div` directly around the list that holds the
  // rows.
  return page.locator('main div:has(> ul [data-row])').first().evaluate(async (list, distance) => {
    for (let frame = 0; frame < 60; frame++) {
      // One step for each of 60 frames: 100 pixels make 6,000 in all, like a wheel, and 5,000 make
      // up to 300,000, so that each frame needs quite different rows. The browser stops at the end
      // of the list.
      list.scrollTop += distance
      await new Promise(requestAnimationFrame)
    }
  }, step)
}

/** The library of attachments in the real program. */
export default async function (): Promise<BenchRow[]> {
  const { home, remove } = await makeHome()
  const first = await startProgram({ home })
  await first.page.waitForSelector('aside [role=tree]')
  const { appData } = await first.page.evaluate(() => desktopApi!.get('getWhoAmI'))
  // The program must have quit before its database is filled from here, so that the two don't
  // write to it at once and the next start reads the new items.
  await first.quit()
  fill(join(appData.dataPath!, 'data', 'workspaces', 'default'))

  const { page, quit } = await startProgram({ home })
  try {
    await page.waitForSelector('aside [role=tree]')
    // Gives the work after the start time to end, so that it doesn't count towards the opening.
    await page.waitForTimeout(2000)
    const rows: BenchRow[] = [{ name: 'library of 10,000 attachments: open', value: Math.round(await open(page)), unit: 'ms', limit: 300 }]
    await page.waitForTimeout(1000)
    // The order counts: both actions need the library open, and the second goes on from where the
    // first stopped.
    const actions: Record<string, () => Promise<unknown>> = {
      'scroll': () => scroll(page, 100),
      'drag the scroll bar': () => scroll(page, 5000),
    }
    for (const [action, act] of Object.entries(actions))
      rows.push({ name: `library of 10,000 attachments: ${action}, longest frame`, value: Math.round(await longestFrame(page, act)), unit: 'ms', limit: 50 })
    return rows
  }
  finally {
    await quit()
    await remove()
  }
}
