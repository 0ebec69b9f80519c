/*
 * Runs the log file and its clearing against real folders under the home directory, since both
 * cases depend on what the disk does.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { clearAppLog } from './appLog.ts'
import { createLogFile } from './logFile.ts'

it('goes on after somebody has tidied its folder away', () => {
  const folder = join(mkdtempSync(join(homedir(), 'logs-')), 'logs')
  const file = createLogFile()
  file.open(join(folder, 'app.log'))
  file.write('info', undefined, ['before'])
  // `file` still holds the path, so the next write meets ENOENT and has to make the folder again.
  rmSync(folder, { recursive: true })
  file.write('info', undefined, ['after'])
  expect(readFileSync(join(folder, 'app.log'), 'utf8')).toMatch(/after\n$/)
})

it('is empty when the user has cleared it, with what was set aside', async () => {
  const folder = mkdtempSync(join(homedir(), 'logs-'))
  for (const name of ['app.log', 'app.log.old'])
    writeFileSync(join(folder, name), 'a line')
  expect(await clearAppLog({ path: join(folder, 'app.log'), log: console })).toEqual({ success: true })
  // The listing shows that `app.log.old` is gone while `app.log` stays, with no content.
  expect([readdirSync(folder), readFileSync(join(folder, 'app.log'), 'utf8')]).toEqual([['app.log'], ''])
})
