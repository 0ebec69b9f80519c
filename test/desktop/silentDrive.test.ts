/*
 * Starts the program on a home folder where one plan file is a named pipe, then asks over a page
 * connection for that file and for an ordinary one. The ordinary file has to arrive while the
 * reads of the pipe are still pending, and SIGTERM has to end the process in spite of them.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'
import { ACTIVE_PAGE_CHANNELS } from '#shared/channels/shell.ts'
import { readAddress, spawnProgram } from '#test/app/startProgram.ts'
import { openPage } from './bridgeClient.ts'

it('reads other files, and ends, while a drive does not answer', async () => {
  // Nobody writes into the pipe, so whoever reads it waits, as for a file of such a drive.
  const folder = join(homedir(), '.claude', 'plans')
  mkdirSync(folder, { recursive: true })
  execFileSync('mkfifo', [join(folder, 'silent.md')])
  writeFileSync(join(folder, 'other.md'), 'text')

  const program = spawnProgram({ home: homedir() })
  onTestFinished(() => void program.kill('SIGKILL'))
  const { port, searchParams } = new URL(await readAddress(program))
  const page = await openPage({ port: Number(port), query: `?key=${searchParams.get('key')}` })
  await page.request(ACTIVE_PAGE_CHANNELS.TAKE, { takesOver: true })
  const read = (name: string) => page.request('agents:readPlanFile', { path: join(folder, name) })
  // Node's file pool has four threads by default, so eight reads that block there would leave none
  // for other.md.
  for (let count = 0; count < 8; count++)
    void read('silent.md')
  expect(await read('other.md')).toMatchObject({ data: { content: 'text' } })

  page.close()
  program.kill('SIGTERM')
  expect(await once(program, 'exit')).toEqual([null, 'SIGTERM'])
})
