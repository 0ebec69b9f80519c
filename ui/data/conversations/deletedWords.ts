import { eq, inArray, sql } from 'drizzle-orm'
import { onDeleted } from '#ui/core/deletions.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { forgetDraftsOfMissing } from '#ui/core/typing/drafts.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaConversationTextMessages as messages, schemaSettings } from '../schema/schema.ts'
import { SETTINGS_KEYS } from '../settings/settingKeys.ts'
import { fetchSettingValueByKey } from '../settings/settingRows.ts'

const DAY = 24 * 60 * 60 * 1000
const KEY = SETTINGS_KEYS.CONVERSATION.WORDS_DELETED_AT
/** What is written meanwhile waits for one step at most, some 10 ms. */
const PAGES_PER_STEP = 100

/** The index of the search keeps the words of deleted messages until its parts are merged. */
async function forgetDeletedWords(): Promise<void> {
  const db = getWorkspaceDb()
  const countChanges = db.values<[number]>(sql`SELECT total_changes()`)
  // A negative number begins to merge all parts of the index; positive ones go on with that.
  for (let pages = -PAGES_PER_STEP, isDone = false; !isDone; pages = PAGES_PER_STEP) {
    const [[before], , [after]] = await db.batch([countChanges, db.run(sql`INSERT INTO search (search, rank) VALUES ('merge', ${pages})`), countChanges])
    // The statement itself counts as one change.
    isDone = after![0] - before![0] < 2
  }
}

const noteDeletion = () => getWorkspaceDb().insert(schemaSettings).values({ key: KEY, value: new Date().toISOString() }).onConflictDoNothing()

/** Deletes unsaved edits of messages that were deleted with their chat. */
function forgetEdits() {
  return forgetDraftsOfMissing('edit', async (ids) => {
    const found = await getWorkspaceDb().select({ id: messages.id }).from(messages).where(inArray(messages.id, ids))
    return found.map(({ id }) => id)
  })
}

/** Call this once per page. Merging writes the whole index anew, so deletions only leave a note. */
export function followDeletedWords(): void {
  for (const kind of ['conversation', 'split', 'message'] as const)
    onDeleted(kind, noteDeletion)
  onDeleted('split', forgetEdits)
}

/** Removes deleted words from the index once the first of them is a day old. */
export async function forgetOldDeletedWords(): Promise<void> {
  const deletedAt = (await fetchSettingValueByKey(KEY)).unwrap(value => value, () => null)
  // A time in the future comes from a wrong clock.
  if (!deletedAt || Math.abs(Date.now() - Date.parse(deletedAt)) < DAY)
    return
  try {
    // The note is deleted first: messages that are deleted meanwhile leave a new one.
    await getWorkspaceDb().delete(schemaSettings).where(eq(schemaSettings.key, KEY))
    await forgetDeletedWords()
  }
  catch (error) {
    logWarn('The search still knows words of deleted messages', error)
    await noteDeletion()
  }
}
