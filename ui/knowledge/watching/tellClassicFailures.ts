/*
 * Shows one error notification for each failure of a compose run, one after the other. After a run
 * that went through, the failures are those noted in the composed stack; after one that failed as
 * a whole, each queued file and folder is told of with the run's own error.
 */
import type { Result } from '#ui/core/result.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { useNotificationLogger } from '#ui/data/notifications/notificationLogger.ts'
import { queuedItemsOf } from '../composing/queuedItems.ts'
import { collectKnowledgeStackItemErrors, nameOfItem } from '../records/processingErrors.ts'
import { isMissingStore } from '../retrieval/askStore.ts'

/** The page of a classic stack lists no failures: each file and folder that could not be taken in since then is told of by itself. */
export async function tellClassicFailures(stack: KnowledgeStackRow, composed: Result<KnowledgeStackRow>, since: string): Promise<void> {
  const reasonOf = (error: Error) => isMissingStore(error) ? t('knowledgeStack.compose.rebuild.lostIndex') : error.message
  // Ids with '::' belong to members and are left out. Times are compared as text, so both must be
  // ISO strings in the same form; an error noted exactly at `since` still counts.
  const failures = composed.isOk
    ? collectKnowledgeStackItemErrors(composed.value).filter(({ itemId, timestamp }) => !itemId.includes('::') && timestamp >= since)
    : (['files', 'folders'] as const).flatMap(list => queuedItemsOf(stack, list)).map(item => ({
        itemId: item.id,
        itemName: nameOfItem(item),
        message: reasonOf(composed.error),
      }))
  for (const { itemId, itemName: name, message: reason } of failures) {
    await useNotificationLogger().exposeError({
      message: t('knowledgeStack.watch.notTaken', { name, stack: stack.title, reason }),
      metadata: { knowledgeStackId: stack.id, itemId },
    })
  }
}
