import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { Result } from '#ui/core/result.ts'
import { isQueued } from '../composing/queuedItems.ts'
import { itemsOf } from '../records/indexState.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { nameOfItem } from '../records/processingErrors.ts'
import { COMPARED_LISTS, comparedItemsOf, findSourceChange, FOLLOWED_LISTS } from '../watching/changedSources.ts'
import { markStackItemsForReprocessing } from './itemActions.ts'
import { useKnowledgeStackV2ProcessingStore } from './processingStore.ts'

const MOST_NAMED = 5

/** What a look at the sources has found, for the user who waits for it. */
function tellOutcome({ title }: KnowledgeStackRow, { unread, news, hasWork }: { unread: string[], news: string[], hasWork: boolean }): void {
  if (unread.length) {
    useAppToast().add({
      severity: 'warn',
      summary: t('warning'),
      detail: t('knowledgeStack.compose.notRead', { names: formatList(unread.slice(0, MOST_NAMED)), stack: title }),
      life: 8000,
    })
  }
  else if (news.length) {
    // Short texts are read before anybody sees the run.
    const names = formatList(news.slice(0, MOST_NAMED))
    useAppToast().add({ severity: 'info', summary: t('knowledgeStack.compose.ready.changed', { names }), life: 4000 })
  }
  else if (!hasWork) {
    useAppToast().add({ severity: 'info', summary: t('done'), detail: t('knowledgeStack.compose.ready.unchanged'), life: 4000 })
  }
}

/** Queues the sources that are no longer as the stack has read them. */
export async function markChangedSources(stack: KnowledgeStackRow, signal: AbortSignal): Promise<KnowledgeStackRow> {
  let marked = stack
  const unread: string[] = []
  const news: string[] = []
  // Many pages take minutes, for which nobody waits who has just added a file. What has failed may do so for ever.
  const hasNew = itemsOf(stack).some(item => isQueued(item) && item.processingStatus !== 'error')
  for (const list of hasNew ? FOLLOWED_LISTS : COMPARED_LISTS) {
    const changedIds: string[] = []
    for (const item of comparedItemsOf(stack, list)) {
      const changed = await Result.from(() => findSourceChange(stack, list, item, signal))
      signal.throwIfAborted()
      useKnowledgeStackV2ProcessingStore().noteWhetherAway(item.id, changed.isErr)
      if (changed.isErr) {
        logWarn('[ks2] a source could not be compared', { knowledgeStackId: stack.id, itemId: item.id, error: changed.error })
        unread.push(nameOfItem(item))
      }
      else if (changed.value) {
        changedIds.push(item.id)
        // What only failed before is tried again, but has not changed.
        if (!changed.value.isKnown)
          news.push(nameOfItem(item))
      }
    }
    if (changedIds.length)
      marked = (await markStackItemsForReprocessing(stack.id, changedIds, list)).unwrap()
  }
  // A stack of an older version is only composed automatically, so no user waits for the outcome.
  if (!hasClassicStore(stack))
    tellOutcome(stack, { unread, news, hasWork: itemsOf(marked).some(isQueued) })
  return marked
}
