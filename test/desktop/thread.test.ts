/*
 * Runs the small service of threadTestService.ts behind createThread and createRestingThread and
 * checks what a caller sees. The service's list, which starts with "one", is the shared state: its
 * length shows how many calls have reached this run, and a list of "one" alone shows that a new
 * run has begun. Most tests open a thread, ask it, and stop it themselves. The test with the
 * silent drive does its work in a program of its own, because it watches how a whole process ends.
 */
import type { TestFunctions } from './threadTestService.ts'
import { execFileSync, spawn } from 'node:child_process'
import { once } from 'node:events'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createRestingThread } from '#main/threads/restingThread.ts'
import { createThread } from '#main/threads/thread.ts'

const log = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() }
const notifyToWindow = vi.fn()
const options = { module: new URL('./threadTestService.ts', import.meta.url), settings: { first: 'one' }, log, notifyToWindow }
const openThread = () => createThread<TestFunctions, typeof options.settings>(options)

beforeEach(() => void vi.clearAllMocks())

// The service logs 0 where it runs as the main thread of a process and 1 in a worker, which is why
// the process case expects "Thread 0".
it.each<[string, boolean]>([['Thread 1', false], ['Thread 0', true]])('answers in order, with its failures and events, until it is stopped: %s', async (name, isProcess) => {
  const { ask, stop } = createThread<TestFunctions, typeof options.settings>({ ...options, isProcess })
  // The expectation is attached before the stop, so the rejection has a handler when it comes. The
  // slow call would take ten seconds, so it is still running then.
  const late = expect(ask('test:slow')).rejects.toThrow('ended')
  // The three calls are sent without waiting in between. The list starts with one item, so the
  // adds return 2 and 3, and the listing sees both.
  expect(await Promise.all([ask('test:add', 'two'), ask('test:add', 'three'), ask('test:list')])).toEqual([2, 3, ['one', 'two', 'three']])
  await expect(ask('test:add', undefined)).rejects.toThrow('There is nothing to add')
  expect(notifyToWindow.mock.calls).toEqual([['linkNotOpened', { address: 'two' }], ['linkNotOpened', { address: 'three' }]])

  await stop()
  await late
  expect(log.info).toHaveBeenCalledWith(`${name} ends with 3 items`)
})

it('moves large bytes both ways, and small ones leave their neighbours alone', async () => {
  const { ask, stop } = openThread()
  const large = new Uint8Array(3 << 20).fill(7)
  // This is a view of two bytes in a buffer of four. If its buffer were moved, the caller's view
  // would become empty and the check below would fail.
  const small = new Uint8Array([1, 2, 3, 4]).subarray(1, 3)
  await ask('test:add', { large, small })
  // A moved buffer is detached on the sender's side, and a view of it then has length 0.
  expect(large.byteLength).toBe(0)
  expect(small).toEqual(new Uint8Array([2, 3]))
  const [, sent] = await ask('test:list') as [string, { large: Uint8Array, small: Uint8Array }]
  expect([sent.large.byteLength, sent.large.at(-1), sent.small]).toEqual([3 << 20, 7, small])
  // The first listing moved the large bytes back here, so the service still holds the item, but
  // with a detached buffer that cannot be sent again.
  await expect(ask('test:list')).rejects.toThrow('detached')
  await stop()
})

it('fails what runs when it breaks, and starts anew for the next call', async () => {
  const { ask, stop } = openThread()
  const running = expect(ask('test:slow')).rejects.toThrow('broken')
  await ask('test:break')
  // The break happens outside any call, so the slow call that is under way must be failed by the
  // thread's end.
  await running
  expect(log.error).toHaveBeenCalled()
  expect(await ask('test:list')).toEqual(['one'])
  await stop()
})

it('reads files and ends although a drive does not answer the thread and its statement never ends', async () => {
  const pipe = join(homedir(), 'silent')
  // Opening a named pipe for reading blocks until somebody opens it for writing, and here nobody
  // does. Each read of it therefore holds on to whatever carries it out.
  execFileSync('mkfifo', [pipe])
  const moduleOf = (path: string) => JSON.stringify(new URL(`../../main/threads/${path}`, import.meta.url))
  const program = spawn(process.execPath, ['-e', `
    import ${moduleOf('fileThreads.ts')}
    import { createThread, exitProcess } from ${moduleOf('thread.ts')}
    import { readFile } from 'node:fs/promises'
    const thread = createThread({ module: new URL(${JSON.stringify(options.module)}), settings: { first: 'one' }, log: console })
    const readPipe = times => thread.ask('test:read', ${JSON.stringify(pipe)}, times).catch(() => {})
    readPipe(100)
    await thread.ask('test:read', ${JSON.stringify(import.meta.filename)}, 1)
    for (let count = 0; count < 100; count++)
      readPipe(1)
    await readFile(process.execPath)
    thread.ask('test:count').catch(() => {})
    await thread.stop()
    exitProcess()`], { stdio: 'inherit' })
  onTestFinished(() => void program.kill('SIGKILL'))
  // An exit code of null with a signal means that the process was ended by that signal and did not
  // return a code.
  expect(await once(program, 'exit')).toEqual([null, 'SIGTERM'])
}, 20_000)

it('may rest while nobody asks, and a call at that moment waits for the next start', async () => {
  const { ask, stop } = createRestingThread<TestFunctions, typeof options.settings>({ ...options, restsAfterMs: 500 })
  await Promise.all([ask('test:add', 'two'), ask('test:add', 'three')])
  // The short interval notices the end of the first run soon after it is logged, so the next call
  // falls close to that moment.
  await vi.waitFor(() => expect(log.info).toHaveBeenCalledWith('Thread 1 ends with 3 items'), { interval: 5, timeout: 5000 })
  // The two added items belonged to the run that ended, so a new run knows its first item alone.
  expect(await ask('test:list')).toEqual(['one'])
  await stop()
})
