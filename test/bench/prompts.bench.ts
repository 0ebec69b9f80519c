/*
 * Times the prompt picker in the real program with 5,000 prompts. As the database can only be
 * filled once it exists, a first run creates it and quits, and a second run is measured. The
 * actions form one sequence in the same open picker, each starting from the state that the last
 * one left, so their order is part of what is measured.
 */
import type { BenchRow } from './benchRow.ts'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { makeHome, startProgram } from '#test/app/startProgram.ts'
import { longestFrame } from './longestFrame.ts'

const LIMIT = 50

function fill(file: string): void {
  const db = new DatabaseSync(file)
  const prompt = db.prepare('INSERT INTO promptsLibraryPrompts (id, title, text) VALUES (?, ?, ?)')
  // Puts the 5,000 inserts into one transaction, which spares a commit for each.
  db.exec('BEGIN')
  for (let at = 0; at < 5000; at++)
    prompt.run(`prompt-${at}`, `Prompt ${at} about limits, queues and retries`, `Explain {{topic!}} number ${at} to somebody who is new. `.repeat(20))
  db.exec('COMMIT')
  db.close()
}

/** The prompt picker over a large library. */
export default async function (): Promise<BenchRow[]> {
  const { home, remove } = await makeHome()
  const first = await startProgram({ home })
  await first.page.waitForSelector('aside [role=tree]')
  const { appData } = await first.page.evaluate(() => desktopApi!.get('getWhoAmI'))
  await first.quit()
  fill(join(appData.dataPath!, 'data', 'workspaces', 'default', 'vorn.cloud.db'))

  const { page, quit } = await startProgram({ home })
  const field = page.getByPlaceholder('Write a message')
  // A locator looks for its element anew at each use, so this one also finds the first option
  // after the list has changed.
  const option = page.getByRole('option').first()
  // The first opening also reads the library, so it is not measured.
  await field.press('/')
  await option.waitFor()
  await page.keyboard.press('Escape')
  // Removes the slash that the first opening left behind, so that the measured one starts from an
  // empty field again.
  await field.fill('')

  const rows: BenchRow[] = []
  const measure = async (action: string, act: () => Promise<unknown>) => rows.push({ name: `picker over 5,000 prompts: ${action}, longest frame`, value: Math.round(await longestFrame(page, act)), unit: 'ms', limit: LIMIT })
  await measure('open', () => field.press('/'))
  await option.waitFor()
  // Types the letters one by one, so that the search text grows from `n` to `new` and each step
  // gets a row. The Backspace after it goes back to `ne`.
  for (const letter of 'new')
    await measure(`type "${letter}"`, () => page.keyboard.type(letter))
  await measure('delete a letter', () => page.keyboard.press('Backspace'))
  await measure('go to the last prompt', () => page.keyboard.press('ArrowUp'))
  await quit()
  await remove()
  return rows
}
