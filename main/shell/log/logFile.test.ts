import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { createLogFile } from './logFile.ts'

it('goes on after somebody has tidied its folder away', () => {
  const folder = join(mkdtempSync(join(homedir(), 'logs-')), 'logs')
  const file = createLogFile()
  file.open(join(folder, 'app.log'))
  file.write('info', undefined, ['before'])
  rmSync(folder, { recursive: true })
  file.write('info', undefined, ['after'])
  expect(readFileSync(join(folder, 'app.log'), 'utf8')).toMatch(/after\n$/)
})
