/*
 * Starts real shells with start-up files written to the home directory, and compares the first
 * folder of the search path that comes back.
 */
import { writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import os, { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { forgetLoginShellPath, loginShellPath } from './loginShellPath.ts'

const ADDS_A_FOLDER = 'PATH=/mine:"$PATH"'

it.runIf(process.platform === 'linux').each([
  ['asks for something', `read answer\nread answer < /dev/tty\n${ADDS_A_FOLDER}`, '/mine'],
  ['talks and leaves a program running', `echo PATH=/wrong\nsleep 30 &\n${ADDS_A_FOLDER}`, '/mine'],
  ['ends in another shell', 'exec sh', undefined],
  ['never ends, and leaves a program running', 'setsid sleep 30 &\nsleep 60', undefined],
])('waits for no login shell whose start-up file %s', async (_, profile, first) => {
  // Bash and sh read `.profile` at login and zsh reads `.zprofile`, so either kind of shell meets
  // the same text.
  for (const name of ['.profile', '.zprofile'])
    writeFileSync(join(homedir(), name), profile)
  // An answer is kept for a minute; without this a row would get the path of the row before.
  forgetLoginShellPath()
  const begin = performance.now()
  expect((await loginShellPath())?.split(':')[0]).toBe(first)
  // All shells together get 8 seconds. Waiting for a `sleep 30` left running would exceed this
  // bound.
  expect(performance.now() - begin).toBeLessThan(20_000)
})

it.runIf(process.platform === 'linux')('also finds a shell for a user whom the system does not know', async () => {
  const userInfo = vi.spyOn(os, 'userInfo').mockImplementation(() => {
    throw new Error('ENOENT')
  })
  // Modules that import `userInfo` by name see the replacement, and later its removal, only after
  // this call.
  syncBuiltinESMExports()
  onTestFinished(() => {
    userInfo.mockRestore()
    syncBuiltinESMExports()
  })
  writeFileSync(join(homedir(), '.profile'), ADDS_A_FOLDER)
  forgetLoginShellPath()
  expect((await loginShellPath())?.split(':')[0]).toBe('/mine')
})
