import { APP_LIFECYCLE_IPC_CHANNELS } from '#shared/channels/shell.ts'
import { logError } from './log/log.ts'

type QuitTask = () => unknown
const tasks = new Set<QuitTask>()

/** Adds what must not be cut off when the program quits; all tasks together have five seconds. */
export function onBeforeQuit(task: QuitTask): () => void {
  tasks.add(task)
  return () => void tasks.delete(task)
}

/** Lets the desktop process wait for the tasks. */
export function listenForQuit(): void {
  const { desktopApi } = globalThis
  desktopApi?.on(APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT, async () => {
    const outcomes = await Promise.allSettled([...tasks].map(async task => task()))
    for (const outcome of outcomes) {
      if (outcome.status === 'rejected')
        logError('A task before quitting failed', outcome.reason)
    }
    desktopApi.send(APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT_ACK)
  })
}
