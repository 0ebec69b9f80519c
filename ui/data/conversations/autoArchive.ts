import { and, inArray, isNull, lt } from 'drizzle-orm'
import { logDebug, logError, logInfo, logNotice } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { answerOf } from '#ui/core/room.ts'
import { getWorkspaceDb } from '../database/workspaceDb.ts'
import { useConversationTextProjectsStore } from '../projects/conversationTextProjectsStore.ts'
import { schemaConversationTexts as conversations, schemaConversationTextProjects } from '../schema/schema.ts'
import { SETTINGS_KEYS } from '../settings/settingKeys.ts'
import { fetchSettingValueByKey, saveSettingValueByKey } from '../settings/settingRows.ts'
import { toDatabaseTimestamp } from '../timestamps.ts'
import { announceConversation } from './conversationTexts.ts'

const DAY = 24 * 60 * 60 * 1000
const BATCH_SIZE = 200
const KEYS = SETTINGS_KEYS.CONVERSATION

declare module '#ui/core/room.ts' {
  interface Answers {
    /** The conversations that the user has pinned, and the one that is open, also behind another page. */
    fetchConversationIdsAtHand: () => Promise<string[]>
  }
}

/** Archives what nobody has touched for so many days, unless it is open, pinned, bookmarked, streaming or exempt by its project. */
export async function archiveStaleConversations({ days }: { days: number }): Promise<Result<string[]>> {
  if (!Number.isFinite(days) || days <= 0) {
    logNotice('Auto-archive disabled (days <= 0)')
    return Result.ok([])
  }
  return Result.from(async () => {
    const db = getWorkspaceDb()
    const { streamingSplitIds } = useConversationTextProjectsStore()
    const cutoff = toDatabaseTimestamp(new Date(Date.now() - days * DAY))
    logInfo('Auto-archive scan', { days, cutoff })
    const isIdle = and(isNull(conversations.archivedAt), lt(conversations.lastActivityAt, cutoff))
    const candidates = await db.select().from(conversations).where(isIdle)
    const [idsAtHand, projects] = await Promise.all([
      answerOf('fetchConversationIdsAtHand')?.() ?? Promise.resolve<string[]>([]),
      db.select().from(schemaConversationTextProjects),
    ])
    const exemptProjects = projects.filter(({ extras }) => extras?.ignoreAutoArchive === true).map(({ id }) => id)

    const stale = candidates.filter(({ id, extras, projectId }) => !idsAtHand.includes(id)
      && extras?.isBookmarked !== true
      // The row is not asked: it may still name a reply that ended with the program.
      && !streamingSplitIds[id]?.length
      && !exemptProjects.includes(projectId ?? ''))
    logDebug('Auto-archive filters', { pre: candidates.length, afterIgnoreProjects: stale.length })

    const archivedIds: string[] = []
    for (let start = 0; start < stale.length; start += BATCH_SIZE) {
      const ids = stale.slice(start, start + BATCH_SIZE).map(({ id }) => id)
      // Checks `isIdle` again: the user may have gone on with one of them.
      const rows = await db.update(conversations)
        .set({ archivedAt: toDatabaseTimestamp(new Date()) })
        .where(and(isIdle, inArray(conversations.id, ids)))
        .returning()
      rows.forEach(row => announceConversation(row))
      archivedIds.push(...rows.map(({ id }) => id))
    }
    const saved = await saveSettingValueByKey(KEYS.AUTO_ARCHIVE_LAST_RUN_AT, new Date().toISOString())
    if (saved.isErr)
      logError('Failed to update auto archive last run timestamp', saved.error)
    logNotice('Auto-archive completed', { archivedCount: archivedIds.length, days, cutoff })
    if (archivedIds.length > 0)
      await useConversationTextProjectsStore().forceLoadProjects()
    return archivedIds
  })
}

async function readSetting(key: string): Promise<string | null> {
  const stored = await fetchSettingValueByKey(key)
  return stored.isOk ? stored.value : null
}

/** Runs the scan when the user has switched it on, at most once a day. */
export async function runAutoArchive(): Promise<void> {
  if (await readSetting(KEYS.AUTO_ARCHIVE_ENABLED) !== '1')
    return logDebug('Auto-archive disabled via flag')
  const daysText = await readSetting(KEYS.AUTO_ARCHIVE_DAYS) ?? '0'
  const days = Number.parseInt(daysText, 10)
  if (!(days > 0))
    return logDebug('Auto-archive skipped: invalid days value (value=%s)', daysText)
  const lastRun = Date.parse(await readSetting(KEYS.AUTO_ARCHIVE_LAST_RUN_AT) ?? '')
  const sinceLastRun = Date.now() - lastRun
  // A last run in the future was noted by a wrong clock.
  if (sinceLastRun >= 0 && sinceLastRun < DAY)
    return logDebug('Auto-archive skipped: last run < 24h ago')

  const archived = await archiveStaleConversations({ days })
  if (archived.isErr)
    return logError('Auto archive execution failed', archived.error)
  if (archived.value.length > 0)
    logNotice('Auto archived %d conversations', archived.value.length)
}
