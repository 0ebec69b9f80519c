import { APP_LIFECYCLE_IPC_CHANNELS } from '#shared/channels/shell.ts'
import { stopAllJobs } from '../background/jobs.ts'
import { logError } from '../log/log.ts'

type QuitTask = () => unknown
const tasks = new Set<QuitTask>()

/** Adds what must not be cut off when the program quits or another workspace opens; all tasks together have five seconds to quit. */
export function onBeforeQuit(task: QuitTask): () => void {
  tasks.add(task)
  return () => void tasks.delete(task)
}

export async function finishOpenWork(): Promise<void> {
  const outcomes = await Promise.allSettled([...tasks].map(async task => task()))
  for (const outcome of outcomes) {
    if (outcome.status === 'rejected')
      logError('A task before quitting failed', outcome.reason)
  }
}

/** Many fields, such as those of numbers, store what was typed when they are left. Longer texts have their drafts. */
function leaveField(): void {
  if (document.activeElement instanceof HTMLInputElement)
    document.activeElement.blur()
}

/** Lets the desktop process wait for the tasks. Nobody can wait when the page is loaded anew; most of them still come through. */
export function listenForQuit(): void {
  const { desktopApi } = globalThis
  window.addEventListener('pagehide', () => {
    leaveField()
    void finishOpenWork()
  })
  desktopApi?.on(APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT, async () => {
    leaveField()
    await stopAllJobs()
    await finishOpenWork()
    desktopApi.send(APP_LIFECYCLE_IPC_CHANNELS.BEFORE_QUIT_ACK)
  })
}
