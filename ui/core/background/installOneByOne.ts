import type { Result } from '../result.ts'
import { runJob } from './jobs.ts'

interface Installation<Item> {
  /** The title of the job that the user sees. */
  title: string
  items: readonly Item[]
  nameOf: (item: Item) => string
  install: (item: Item) => Promise<Result<unknown>>
}

/** "Install All": a job that can be stopped between two items. One that fails does not keep the others out. */
export async function installOneByOne<Item>({ title, items, nameOf, install }: Installation<Item>): Promise<{ installed: number, failed: number }> {
  const count = { installed: 0, failed: 0 }
  await runJob({ name: title }, async ({ signal, report }) => {
    for (const [index, item] of items.entries()) {
      if (signal.aborted)
        return
      report({ progress: index / items.length, detail: nameOf(item) })
      count[(await install(item)).isOk ? 'installed' : 'failed']++
    }
  })
  return count
}
