import type { ThreadStart } from './threadMessages.ts'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'

/**
 * A process that serves as a thread does, for files on a drive that may fall silent. To start another
 * program, a process has to close for it all files that it has open: one that cannot be written back would
 * stop the main loop.
 */
export function startProcess(start: ThreadStart) {
  const child = fork(join(import.meta.dirname, 'threadStart.mjs'), [JSON.stringify(start)], { serialization: 'advanced', execArgv: [], windowsHide: true })
  return Object.assign(child, {
    // Ignores that the process may have just ended: its `exit` event tells that.
    postMessage: (message: unknown) => void child.send(message as never, () => {}),
    async terminate() {
      const ended = once(child, 'exit')
      if (child.kill('SIGKILL'))
        await ended
    },
  })
}
