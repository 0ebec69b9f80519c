/*
 * Fills the program's own database with 5,000 conversations and measures the longest frame of six
 * sidebar actions. The program starts twice on one home folder: the first run prepares the data
 * folder and tells where it is, the second shows the inserted rows. The actions run one after the
 * other on the same page, so each starts from the state the previous one left.
 */
import type { Page } from 'playwright-core'
import type { BenchRow } from './benchRow.ts'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { makeHome, startProgram } from '#test/app/startProgram.ts'
import { longestFrame } from './longestFrame.ts'

const CONVERSATIONS = 5000
const PER_PROJECT = 25
const LIMIT = 50

function fill(file: string): void {
  const db = new DatabaseSync(file)
  const project = db.prepare('INSERT INTO conversationTextProjects (id, name, isExpanded) VALUES (?, ?, 1)')
  const conversation = db.prepare('INSERT INTO conversationTexts (id, title, projectId) VALUES (?, ?, ?)')
  // One transaction holds all inserts; without it SQLite would commit each row separately, which
  // is far slower.
  db.exec('BEGIN')
  for (let at = 0; at < CONVERSATIONS; at++) {
    const projectId = `project-${Math.floor(at / PER_PROJECT)}`
    // The first conversation of each 25 creates the project: at 25 it inserts project-1, and 5,000
    // conversations make 200 projects.
    if (at % PER_PROJECT === 0)
      project.run(projectId, `Project ${at / PER_PROJECT}`)
    conversation.run(`conversation-${at}`, `Conversation ${at} about limits, queues and retries`, projectId)
  }
  db.exec('COMMIT')
  db.close()
}

function scroll(page: Page, step: number) {
  return page.locator('aside [role=tree]').evaluate(async (tree, distance) => {
    for (let frame = 0; frame < 60; frame++) {
      tree.scrollTop += distance
      // One step per frame makes the tree draw at each position. Sixty steps of 2000 ask for
      // 120,000 pixels, and the browser stops at the end of the tree.
      await new Promise(requestAnimationFrame)
    }
  }, step)
}

/** The main sidebar of the real program with many conversations in open projects. */
export default async function (): Promise<BenchRow[]> {
  const { home, remove } = await makeHome()
  const first = await startProgram({ home })
  await first.page.waitForSelector('aside [role=tree]')
  const { appData } = await first.page.evaluate(() => desktopApi!.get('getWhoAmI'))
  // The first run has to end before fill writes: fill creates no tables, and the second start is
  // the one that shows the rows.
  await first.quit()
  fill(join(appData.dataPath!, 'data', 'workspaces', 'default', 'vorn.cloud.db'))

  const { page, quit } = await startProgram({ home })
  await page.waitForSelector('aside [role=treeitem]')
  await page.waitForTimeout(1000)
  // The order matters: the same key folds the sidebar away and opens it again, and the later
  // actions need it open.
  const actions: Record<string, () => Promise<unknown>> = {
    'fold away': () => page.keyboard.press('Control+b'),
    'open': () => page.keyboard.press('Control+b'),
    'scroll': () => scroll(page, 100),
    'drag the scroll bar': () => scroll(page, 2000),
    'close a project': () => page.locator('aside [role=treeitem][aria-expanded]').first().click(),
    'choose a conversation': () => page.locator('aside [role=treeitem]:not([aria-expanded])').nth(2).click(),
  }
  const rows: BenchRow[] = []
  for (const [action, act] of Object.entries(actions))
    rows.push({ name: `sidebar of 5,000 conversations: ${action}, longest frame`, value: Math.round(await longestFrame(page, act)), unit: 'ms', limit: LIMIT })
  await quit()
  await remove()
  return rows
}
