/*
 * Counts the conversations, prompts and providers of an old database and puts each count into
 * words for the user. Missing tables count as empty, and an item without rows gets no entry at
 * all.
 */
import type { LegacyMigrationItem } from './migrationStatus.ts'
import type { OldDatabase, OldTable } from './oldDatabase.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatDate, formatNumber } from '#ui/core/i18n/languageFormats.ts'
import { dateOf } from './oldValues.ts'

/** How much there is of each item, in words; nothing for what is not there. */
export type FoundItems = Partial<Record<LegacyMigrationItem, string>>

/**
 * The count goes in twice: formatted as the text to show, and as a plain number to choose singular
 * or plural.
 */
function text(name: string, count: number, values: Record<string, string> = {}) {
  return t(`settings.dataMigrate.found.${name}`, { ...values, count: formatNumber(count) }, count)
}

function describeConversations(dates: unknown[], folders: number): string {
  // Dates that cannot be read are dropped here but still count in the total: three conversations,
  // one without a date, give 3 and the earlier of the two known dates.
  const times = dates.flatMap(date => dateOf(date)?.getTime() ?? [])
  const total = formatNumber(dates.length)
  const found = folders > 0 ? text('inFolders', folders, { total }) : total
  return times.length > 0
    ? t('settings.dataMigrate.found.withSince', { found, since: formatDate(times.reduce((a, b) => Math.min(a, b)), { month: 'long', year: 'numeric' }) })
    : found
}

export async function findOldItems(database: OldDatabase): Promise<FoundItems> {
  const rowsOf = async <T extends OldTable>(table: T) => database.has(table) ? database.select(table) : []
  // Conversations are left out unless the tables for chats and messages exist too.
  const sessions = database.has('chats', 'messages') ? await rowsOf('sessions') : []
  const prompts = await rowsOf('prompts')
  const providers = await rowsOf('providers')
  const bookmarked = prompts.filter(prompt => prompt.is_bookmarked).length
  return {
    ...sessions.length > 0 && { conversations: describeConversations(sessions.map(session => session.created_at), (await rowsOf('folders')).length) },
    ...prompts.length > 0
    && { prompts: bookmarked > 0 ? text('withBookmarked', bookmarked, { total: formatNumber(prompts.length) }) : formatNumber(prompts.length) },
    ...providers.length > 0 && { providers: text('providers', providers.length) },
  }
}
