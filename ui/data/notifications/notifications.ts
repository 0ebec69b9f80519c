/*
 * Stores the entries of the notifications log in the workspace database, and reads, counts and
 * deletes them. Fetching and counting share `matches`, so a total fits the pages read with the
 * same filter. Database errors are not caught here and reach the caller.
 */
import type { NotificationRow } from '../schema/schema.ts'
import { and, count, desc, eq, lt, sql } from 'drizzle-orm'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { schemaNotifications } from '../schema/schema.ts'

interface NotificationFilter { level?: string, search?: string }

export async function insertNotification(
  notification: { level: string, message: string, metadata?: Record<string, unknown> },
): Promise<NotificationRow | undefined> {
  const [row] = await getWorkspaceDb().insert(schemaNotifications).values(notification).returning()
  return row
}

/**
 * An absent or empty field sets no condition. With neither field, `and` returns undefined and the
 * query takes all rows.
 */
function matches({ level, search }: NotificationFilter) {
  return and(
    level ? eq(schemaNotifications.level, level) : undefined,
    // `metadata` holds the reason, which each entry shows as well.
    search ? sql`holdsWords(${schemaNotifications.message} || ' ' || coalesce(${schemaNotifications.metadata}, ''), ${search})` : undefined,
  )
}

/** Newest first. */
export function fetchNotifications({ limit, offset, ...filter }: NotificationFilter & { limit: number, offset: number }): Promise<NotificationRow[]> {
  // The id settles the order of entries with the same time; without it, pages could repeat or skip
  // some.
  return getWorkspaceDb()
    .select()
    .from(schemaNotifications)
    .where(matches(filter))
    .orderBy(desc(schemaNotifications.createdAt), desc(schemaNotifications.id))
    .limit(limit)
    .offset(offset)
}

export async function countNotifications(filter: NotificationFilter): Promise<number> {
  const [row] = await getWorkspaceDb().select({ total: count() }).from(schemaNotifications).where(matches(filter))
  return row?.total ?? 0
}

export async function deleteNotification(id: string): Promise<void> {
  await getWorkspaceDb().delete(schemaNotifications).where(eq(schemaNotifications.id, id))
}

export async function clearAllNotifications(): Promise<void> {
  await getWorkspaceDb().delete(schemaNotifications)
}

export async function purgeNotificationsOlderThan(days: number): Promise<void> {
  // For 30 days the bound modifier is '-30 days'. `datetime` gives UTC text like '2020-01-01
  // 00:00:00', so `createdAt` must have that form to compare rightly.
  await getWorkspaceDb().delete(schemaNotifications).where(lt(schemaNotifications.createdAt, sql`datetime('now', ${`-${days} days`})`))
}
