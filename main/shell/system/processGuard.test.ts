/*
 * Runs real shell processes through the guard and through endServerProcess, and tells by exit code
 * or signal which step ended them.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { expect, it } from 'vitest'
import { createProcessGuard, endServerProcess } from './processGuard.ts'

/**
 * Detached makes the shell lead its own group, which signalGroup needs because it signals the
 * negative pid.
 */
const start = (script: string) => spawn('/bin/sh', ['-c', script], { detached: true, stdio: ['pipe', 'pipe', 'ignore'] })

it('lets processes notice the end of the program before it tells them', async () => {
  // With one second of notice, tidy leaves by itself after 0.3 seconds with code 5, while deaf
  // stays until the guard's SIGTERM.
  const guard = createProcessGuard({ secondsToNotice: 1 })
  const tidy = start('read -r line; sleep 0.3; exit 5')
  const deaf = start('exec sleep 60')
  guard.watch(tidy)
  guard.watch(deaf)
  const ends = Promise.all([once(tidy, 'exit'), once(deaf, 'exit')])
  // Ends the guard and the process's input, as the program's death does.
  guard.stop()
  tidy.stdin.end()
  expect(await ends).toEqual([[5, null], [null, 'SIGTERM']])
})

it('ends a process that ignores its input and the signal', async () => {
  const stubborn = start('trap "" TERM; echo ready; while :; do sleep 0.1; done')
  await once(stubborn.stdout, 'data')
  await endServerProcess(stubborn, 100)
  expect(stubborn.signalCode).toBe('SIGKILL')
})
