import type { LegacyMigrationItem } from './migrationStatus.ts'
import type { OldDatabase, OldTable } from './oldDatabase.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { dateOf } from './oldValues.ts'

/** How much there is of each item, in words; nothing for what is not there. */
export type FoundItems = Partial<Record<LegacyMigrationItem, string>>

const text = (name: string, count: number, values: Record<string, string> = {}) => t(`settings.dataMigrate.found.${name}`, { ...values, count: count.toLocaleString() }, count)

function describeConversations(dates: unknown[], folders: number): string {
  const times = dates.flatMap(date => dateOf(date)?.getTime() ?? [])
  const since = times.length > 0 && new Date(times.reduce((a, b) => Math.min(a, b))).toLocaleDateString(undefined, { month: 'long', year: 'numeric' })
  return [
    `${dates.length.toLocaleString()}${folders > 0 ? ` ${text('folders', folders)}` : ''}`,
    since && t('settings.dataMigrate.found.since', { since }),
  ].filter(Boolean).join(', ')
}

export async function findOldItems(database: OldDatabase): Promise<FoundItems> {
  const rowsOf = async <T extends OldTable>(table: T) => database.has(table) ? database.select(table) : []
  const sessions = database.has('chats', 'messages') ? await rowsOf('sessions') : []
  const prompts = await rowsOf('prompts')
  const providers = await rowsOf('providers')
  const bookmarked = prompts.filter(prompt => prompt.is_bookmarked).length
  return {
    ...sessions.length > 0 && { conversations: describeConversations(sessions.map(session => session.created_at), (await rowsOf('folders')).length) },
    ...prompts.length > 0 && { prompts: [prompts.length.toLocaleString(), bookmarked > 0 && text('bookmarked', bookmarked)].filter(Boolean).join(', ') },
    ...providers.length > 0 && { providers: text('providers', providers.length) },
  }
}
