/*
 * Puts a fake xcode-select first on the search path, so that its exit code decides whether
 * refuseStandIn accepts git on a Mac.
 */
import { mkdtempSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { refuseStandIn } from './runGit.ts'

it('does not call what stands for git on a Mac without developer tools', async () => {
  const folder = mkdtempSync(join(homedir(), 'git-'))
  const env = { PATH: `${folder}:/usr/bin:/bin` }
  const answer = (exitCode: number) => writeFileSync(join(folder, 'xcode-select'), `#!/bin/sh\nexit ${exitCode}\n`, { mode: 0o755 })
  answer(2)
  await refuseStandIn(env, 'linux')
  await expect(refuseStandIn(env, 'darwin')).rejects.toThrow('xcode-select --install')
  // Success comes last: refuseStandIn remembers it and asks no more.
  answer(0)
  await refuseStandIn(env, 'darwin')
})
