import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { useNotificationLogger } from '#ui/core/log/notificationLogger.ts'
import { Result } from '#ui/core/result.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { comparedItemsOf, findSourceChange, FOLLOWED_LISTS } from '../watching/changedSources.ts'
import { markStackItemsForReprocessing } from './itemActions.ts'

const MOST_NAMED = 5

/** Queues the sources that are no longer as the stack has read them, and tells which of them cannot be read. */
export async function markChangedSources(stack: KnowledgeStackRow, signal: AbortSignal): Promise<KnowledgeStackRow> {
  let marked = stack
  const unread: string[] = []
  for (const list of FOLLOWED_LISTS) {
    const changedIds: string[] = []
    for (const item of comparedItemsOf(stack, list)) {
      signal.throwIfAborted()
      const changed = await Result.from(() => findSourceChange(stack, list, item))
      if (changed.isErr) {
        logWarn('[ks2] a source could not be compared', { knowledgeStackId: stack.id, itemId: item.id, error: changed.error })
        unread.push(nameOfItem(item))
      }
      else if (changed.value) {
        changedIds.push(item.id)
      }
    }
    if (changedIds.length)
      marked = (await markStackItemsForReprocessing(stack.id, changedIds, list)).unwrap()
  }
  // One of an older version is composed by itself only, and its sources may be gone for long.
  if (unread.length && !hasClassicStore(stack))
    await useNotificationLogger().exposeWarn({ message: t('knowledgeStack.watch.notRead', { names: formatList(unread.slice(0, MOST_NAMED)), stack: stack.title }), metadata: { knowledgeStackId: stack.id, unread } })
  return marked
}
