import { logError } from './log/log.ts'

interface StartUpTask { name: string, run: () => unknown }

const tasks: StartUpTask[] = []

/** Adds what a room has to do once the first screen stands. Nothing here may hold that screen up. */
export function onStartUp(name: string, run: () => unknown): void {
  tasks.push({ name, run })
}

/** All tasks side by side; a failing one leaves the others alone. */
export async function runStartUpTasks(): Promise<void> {
  await Promise.all(tasks.map(async ({ name, run }) => {
    try {
      await run()
    }
    catch (error) {
      logError('start-up: %s failed', name, error)
    }
  }))
}
