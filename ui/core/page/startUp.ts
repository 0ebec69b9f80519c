import { logError } from '../log/log.ts'
import { additionsByName } from '../room.ts'

/** What the rooms do once the first screen stands, all side by side; a failing task leaves the others alone. */
export async function runStartUpTasks(): Promise<void> {
  await Promise.all(additionsByName('startUp').map(async ([name, run]) => {
    try {
      await run()
    }
    catch (error) {
      logError('start-up: %s failed', name, error)
    }
  }))
}
