import type { ChildProcess } from 'node:child_process'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { rmSync } from 'node:fs'
import { access, mkdir, mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createInstanceLock, lockAddress } from './instanceLock.ts'

let userDataPath: string
const owners: ChildProcess[] = []
beforeEach(async () => {
  userDataPath = await mkdtemp(join(tmpdir(), 'host-lock-'))
})
afterEach(async () => {
  owners.splice(0).forEach(owner => owner.kill('SIGKILL'))
  await rm(userDataPath, { recursive: true })
})

/** Another process that takes the lock, or tries to, and says so. */
async function startOwner(): Promise<{ process: ChildProcess, hasLock: boolean }> {
  const script = `
    const { createInstanceLock } = await import(${JSON.stringify(join(import.meta.dirname, 'instanceLock.ts'))})
    console.log(await createInstanceLock({ userDataPath: ${JSON.stringify(userDataPath)}, onSecondLaunch() {} }).take([]) === undefined)
    setInterval(() => {}, 1000)`
  const process = spawn(globalThis.process.execPath, ['--input-type=module', '-e', script], { stdio: ['ignore', 'pipe', 'inherit'] })
  owners.push(process)
  const [answer] = await once(process.stdout, 'data')
  return { process, hasLock: String(answer).trim() === 'true' }
}

it('gives the arguments of a second launch to the owner', async () => {
  const onSecondLaunch = vi.fn()
  const owner = createInstanceLock({ userDataPath, onSecondLaunch })
  const second = createInstanceLock({ userDataPath, onSecondLaunch() {} })
  expect(await owner.take([], 'come in')).toBeUndefined()
  expect(await second.take(['vorn://a?b=1', 'ü\n'])).toBe('come in')
  expect(onSecondLaunch.mock.calls).toEqual([[['vorn://a?b=1', 'ü\n']]])
  owner.stop()
  expect(await second.take([])).toBeUndefined()
  second.stop()
})

it.each([
  ['its file', '.', (path: string) => path],
  ['the folder for long paths', 'long'.repeat(30), dirname],
])('is kept when somebody removes %s', async (_, name, removed) => {
  const folder = join(userDataPath, name)
  await mkdir(folder, { recursive: true })
  const owner = createInstanceLock({ userDataPath: folder, onSecondLaunch() {} })
  await owner.take([], 'come in')
  const path = lockAddress(folder, process.platform)
  for (const _ of ['once', 'again']) {
    rmSync(removed(path), { recursive: true })
    await vi.waitFor(() => access(path))
  }
  expect(await createInstanceLock({ userDataPath: folder, onSecondLaunch() {} }).take([])).toBe('come in')
  owner.stop()
  await expect(access(path)).rejects.toThrow()
  if (name !== '.')
    await rm(dirname(path), { recursive: true })
})

it('lies where no other user can take its place, however long the path of the data folder is', async () => {
  const folder = join(userDataPath, 'long'.repeat(30))
  await mkdir(folder)
  const [path, again] = [lockAddress(folder, 'linux'), lockAddress(folder, 'linux')]
  expect(again).toBe(path)
  expect((await stat(dirname(path))).mode & 0o777).toBe(0o700)
  // After a restart of the machine the folder is gone, and another user has made one of the same name.
  await rm(dirname(path), { recursive: true })
  await mkdir(dirname(path), { mode: 0o755 })
  const next = lockAddress(folder, 'linux')
  expect(dirname(next)).not.toBe(dirname(path))
  await Promise.all([path, next].map(address => rm(dirname(address), { recursive: true })))
})

it('goes to exactly one of several starters after its owner was killed', async () => {
  const { process: owner, hasLock } = await startOwner()
  expect(hasLock).toBe(true)
  owner.kill('SIGKILL')
  await once(owner, 'exit')
  const starters = await Promise.all([startOwner(), startOwner(), startOwner(), startOwner()])
  expect(starters.filter(starter => starter.hasLock)).toHaveLength(1)
})
