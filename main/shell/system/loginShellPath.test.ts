import { writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { forgetLoginShellPath, loginShellPath } from './loginShellPath.ts'

const ADDS_A_FOLDER = 'PATH=/mine:"$PATH"'

it.runIf(process.platform === 'linux').each([
  ['asks for something', `read answer\nread answer < /dev/tty\n${ADDS_A_FOLDER}`, '/mine'],
  ['talks and leaves a program running', `echo PATH=/wrong\nsleep 30 &\n${ADDS_A_FOLDER}`, '/mine'],
  ['ends in another shell', 'exec sh', undefined],
  ['never ends', 'sleep 60', undefined],
])('waits for no login shell whose start-up file %s', async (_, profile, first) => {
  for (const name of ['.profile', '.zprofile'])
    writeFileSync(join(homedir(), name), profile)
  forgetLoginShellPath()
  const begin = performance.now()
  expect((await loginShellPath())?.split(':')[0]).toBe(first)
  expect(performance.now() - begin).toBeLessThan(20_000)
})
