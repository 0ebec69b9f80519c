/*
 * Runs the program with two workspace databases and keeps one of them busy with a long query.
 * Meanwhile it writes to the other database and reads from both, in rounds that go on until the
 * long query answers. A last query checks that a large result arrives complete, and then SIGTERM
 * has to end the process.
 */
import { once } from 'node:events'
import { homedir } from 'node:os'
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { ACTIVE_PAGE_CHANNELS } from '#shared/channels/shell.ts'
import { readAddress, spawnProgram } from '#test/app/startProgram.ts'
import { openPage } from './bridgeClient.ts'

it('keeps quick questions, and writes to other databases, from waiting for a slow query', async () => {
  const program = spawnProgram({ home: homedir() })
  const { port, searchParams } = new URL(await readAddress(program))
  const page = await openPage({ port: Number(port), query: `?key=${searchParams.get('key')}` })
  await page.request(ACTIVE_PAGE_CHANNELS.TAKE, { takesOver: true })
  const query = async (slug: string, sql: string) => (await page.request('workspaceStorage:dbQuery', { dbPath: `workspaces/${slug}/vorn.cloud.db`, sql }) as { rows: unknown[] }).rows

  await page.request('workspaceStorage:dirCreate', { path: 'workspaces/work' })
  for (const slug of ['work', 'default'])
    await query(slug, 'CREATE TABLE counts (id INTEGER PRIMARY KEY, n)')
  // This 7 never changes, while the 0 in the other database grows by one each round.
  await query('work', 'INSERT INTO counts VALUES (1, 7)')
  await query('default', 'INSERT INTO counts VALUES (1, 0)')

  // Not awaited here, so the query is still running when the loop starts.
  const slow = query('work', 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000000) SELECT count(*) FROM n')
  let rounds = 0
  // sleep(0) yields undefined, so the loop goes on until slow wins the race with its rows.
  while (await Promise.race([slow, sleep(0)]) === undefined) {
    await query('default', 'UPDATE counts SET n = n + 1 WHERE id = 1')
    expect(await query('default', 'SELECT n FROM counts WHERE id = 1')).toEqual([[++rounds]])
    expect(await query('work', 'SELECT n FROM counts WHERE id = 1')).toEqual([[7]])
  }
  expect(await slow).toEqual([[10_000_000]])
  // If the small queries had to wait for the slow one, the loop would end after very few rounds.
  expect(rounds).toBeGreaterThan(20)

  // Many rows come packed by the thread.
  const rows = await query('work', 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 3000) SELECT i, NULL, hex(zeroblob(500)) FROM n')
  expect(rows).toHaveLength(3000)
  // Row 2999 holds i = 3000, and hex writes two digits for each of the 500 zero bytes, hence 1000
  // zeros.
  expect(rows[2999]).toEqual([3000, null, '0'.repeat(1000)])

  page.close()
  program.kill('SIGTERM')
  expect(await once(program, 'exit')).toEqual([null, 'SIGTERM'])
})
