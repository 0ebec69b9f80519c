import { useDebounceFn } from '@vueuse/core'
import { sql } from 'drizzle-orm'
import { onDeleted } from '#ui/core/deletions.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { getWorkspaceDb } from '#ui/data/database/workspaceDb.ts'

const DELAY_MS = 3000
/** What is written meanwhile waits for one step at most, some 10 ms. */
const PAGES_PER_STEP = 100

/** The index of the search keeps the words of deleted messages until its parts are merged. */
export async function forgetDeletedWords(): Promise<void> {
  const db = getWorkspaceDb()
  const countChanges = db.values<[number]>(sql`SELECT total_changes()`)
  // A negative number takes in all parts that there are by now; the others go on with them.
  for (let pages = -PAGES_PER_STEP, isDone = false; !isDone; pages = PAGES_PER_STEP) {
    const [[before], , [after]] = await db.batch([countChanges, db.run(sql`INSERT INTO search (search, rank) VALUES ('merge', ${pages})`), countChanges])
    // The statement itself counts as one.
    isDone = after![0] - before![0] < 2
  }
}

/** Once per page. */
export function followDeletedWords(): void {
  const forgetSoon = useDebounceFn(() => forgetDeletedWords().catch(error => logWarn('The search still knows words of deleted messages', error)), DELAY_MS)
  for (const kind of ['conversation', 'split', 'message'] as const)
    onDeleted(kind, () => void forgetSoon())
}
