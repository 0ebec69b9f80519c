/*
 * Reads, writes and deletes bookmarks and answers with Results. Reading joins each bookmark to its
 * conversation and puts the present title into the answer, while the stored row stays unchanged.
 * Inserting and deleting share one helper that takes an empty answer for a failure.
 */
import type { BookmarkedEntityRow } from '../schema/schema.ts'
import { and, eq, inArray, sql } from 'drizzle-orm'
import { logError } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { deleting } from '../deleting.ts'
import { schemaBookmarkedEntites as bookmarks, schemaConversationTexts as conversations } from '../schema/schema.ts'

export type BookmarkKind = 'conversation' | 'conversationTextMessage' | 'conversationTextChatSplit'
export type NewBookmark = typeof bookmarks.$inferInsert

const ofEntities = (entity: BookmarkKind, ids: string[]) => and(eq(bookmarks.entity, entity), inArray(bookmarks.entityId, ids))

/** The row as if it had been made today, since its conversation may have another name now. */
function withTitle(row: BookmarkedEntityRow, title: string | null): BookmarkedEntityRow {
  // There is no title when the conversation is gone or unnamed; what was stored then stands.
  if (!title)
    return row
  if (row.entity === 'conversation')
    return { ...row, content: title }
  const before = row.extras?.conversationTitle
  // Only a split has the title inside its content: 'Split #2 Old' becomes 'Split #2 New'. The
  // replacement is a function so that '$&' in a title stays plain text. Only the first occurrence
  // is replaced.
  const content = row.entity === 'conversationTextChatSplit' && typeof before === 'string' ? row.content.replace(before, () => title) : row.content
  return { ...row, content, extras: { ...row.extras, conversationTitle: title } }
}

export function fetchBookmarks(entity: BookmarkKind): Promise<Result<BookmarkedEntityRow[]>> {
  return Result.from(async () => {
    // Splits and messages name their conversation in extras; a bookmarked conversation has none
    // there and is found by its own entity id.
    const conversationId = sql`coalesce(json_extract(${bookmarks.extras}, '$.conversationId'), ${bookmarks.entityId})`
    const rows = await getWorkspaceDb()
      .select({ bookmark: bookmarks, title: conversations.title })
      .from(bookmarks)
      .leftJoin(conversations, eq(conversations.id, conversationId))
      .where(eq(bookmarks.entity, entity))
    return rows.map(({ bookmark, title }) => withTitle(bookmark, title))
  })
}

/** The written rows; none is a failure. */
async function written(write: () => PromiseLike<BookmarkedEntityRow[]>, failureMessage: string): Promise<Result<BookmarkedEntityRow[]>> {
  // The async wrapper also turns an error thrown while the query is being built into a rejection.
  const result = await Result.from(async () => write())
  // A database error passes through as it is; only a success without rows goes on to become an
  // error.
  if (result.isErr || result.value.length > 0)
    return result
  logError(failureMessage)
  return Result.err(new Error(failureMessage))
}

export function insertBookmarks(rows: NewBookmark[]): Promise<Result<BookmarkedEntityRow[]>> {
  return written(() => getWorkspaceDb().insert(bookmarks).values(rows).returning(), 'Failed to bookmark the entity')
}

/**
 * Ids without a bookmark are ignored if at least one row was deleted; the answer holds the deleted
 * rows.
 */
export function deleteBookmarks(entity: BookmarkKind, entityIds: string[]): Promise<Result<BookmarkedEntityRow[]>> {
  return written(
    () => deleting('bookmark', getWorkspaceDb().delete(bookmarks).where(ofEntities(entity, entityIds)).returning()),
    'Failed to delete the bookmarked entity',
  )
}
