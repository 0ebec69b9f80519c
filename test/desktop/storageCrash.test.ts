/*
 * Kills a process with SIGKILL while it works on a workspace database, then opens the same folder
 * again and checks what is left. Each job runs through four kills on one folder, so every round
 * starts from what the former kill left behind. The rows come in pairs of left and right, which
 * makes a half-written pair show up as unequal sums.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createWorkspaceStorageArea } from '#main/storage/workspaceStorageArea.ts'
import { silentPage } from './silentPage.ts'

const D = 'workspaces/t1/vorn.cloud.db'

/** Uses the storage as the program's next start would. */
async function start<T>(userDataPath: string, work: (query: (sql: string) => Promise<any[][]>) => Promise<T>): Promise<T> {
  const channels = createChannelRegistry()
  const area = createWorkspaceStorageArea({ userDataPath, log: console })
  area.register(channels)
  const page = silentPage()
  await channels.answer(page, 'workspaceStorage:dirCreate', [{ path: 'workspaces/t1' }])
  try {
    return await work(async sql => (await channels.answer(page, 'workspaceStorage:dbQuery', [{ dbPath: D, sql }]) as { rows: any[][] }).rows)
  }
  finally {
    // Stops the area even when the work throws, so that it is closed before the next process uses
    // the folder.
    await area.stop!()
  }
}

/** Answers how many rounds the process had reported when it was killed. */
async function killDuring(job: string, userDataPath: string, delay: number): Promise<number> {
  const child = spawn(process.execPath, [join(import.meta.dirname, 'storageProcess.ts'), userDataPath, job, join(userDataPath, 'elsewhere')], { stdio: ['ignore', 'pipe', 'pipe'] })
  let output = ''
  let errors = ''
  child.stderr.on('data', text => errors += text)
  child.stdout.setEncoding('utf8').on('data', text => output += text)
  // Waits for the first output, so the delay counts from a job that is already reporting. A child
  // that closes before that fails the test with its error text.
  await Promise.race([once(child.stdout, 'data'), once(child, 'close').then(() => { throw new Error(errors) })])
  await sleep(delay)
  child.kill('SIGKILL')
  // Unlike exit, close comes after the output streams have ended, so the last reported round is in
  // output.
  await once(child, 'close')
  return Number(output.trimEnd().split('\n').at(-1))
}

it.each(['write', 'relocate', 'import', 'restore'])('has whole data after it was killed during: %s', async (job) => {
  const userDataPath = mkdtempSync(join(homedir(), 'storage-crash-'))
  await start(userDataPath, async (query) => {
    await query('CREATE TABLE pairs (round, side, filling)')
    // 2000 numbers times two sides give the 4000 rows that written starts with.
    await query(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2000) INSERT INTO pairs SELECT -i, side, hex(randomblob(1000)) FROM n, (SELECT 'left' AS side UNION SELECT 'right')`)
  })
  let written = 4000
  // Different delays let the kill hit different moments of the job.
  for (const delay of [0, 7, 19, 42]) {
    const rounds = await killDuring(job, userDataPath, delay)
    const [[check], [left, right]] = await start(userDataPath, async query => [
      (await query('PRAGMA integrity_check'))[0]!,
      (await query(`SELECT sum(side = 'left'), sum(side = 'right') FROM pairs`))[0]!,
    ]) as [[string], [number, number]]
    expect(check).toBe('ok')
    expect(left).toBe(right)
    // Rows may be more than reported, since a kill can fall between a write and its report, but
    // never fewer. After 3 reported rounds of write, the first check asks for at least 4000 + 2 *
    // 3 = 4006 rows; the other jobs must only keep what was there.
    expect(left + right).toBeGreaterThanOrEqual(written + (job === 'write' ? 2 * rounds : 0))
    written = left + right
  }
})
