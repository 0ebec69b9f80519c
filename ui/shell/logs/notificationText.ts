import type { NotificationRow } from '#ui/data/schema/schema.ts'

type Entry = Pick<NotificationRow, 'level' | 'message' | 'metadata' | 'createdAt'>

/** What went wrong, in words; the rest of an entry's details is for those who look into it. */
export function reasonOf({ message, metadata }: Pick<Entry, 'message' | 'metadata'>): string | undefined {
  const { errorMessage, error, reason } = metadata ?? {}
  const texts = [errorMessage, (error as Partial<Error> | undefined)?.message, error, reason]
  return texts.find((text): text is string => typeof text === 'string' && text.trim() !== '' && text !== message)
}

/** Entries as a text to hand over, with their times in UTC. */
export function notificationText(entries: readonly Entry[]): string {
  return entries.map(({ level, message, metadata, createdAt }) =>
    `[${level.toUpperCase()}] ${createdAt} - ${message}${metadata ? `\n  Metadata: ${JSON.stringify(metadata, null, 2)}` : ''}`).join('\n\n')
}
