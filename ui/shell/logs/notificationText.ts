import type { NotificationRow } from '#ui/data/schema/schema.ts'

type Entry = Pick<NotificationRow, 'level' | 'message' | 'metadata' | 'createdAt'>

/** Entries as a text to hand over, with their times in UTC. */
export function notificationText(entries: readonly Entry[]): string {
  return entries.map(({ level, message, metadata, createdAt }) =>
    `[${level.toUpperCase()}] ${createdAt} - ${message}${metadata ? `\n  Metadata: ${JSON.stringify(metadata, null, 2)}` : ''}`).join('\n\n')
}
