/*
 * Composes one item over whatever an earlier run stored for it, and counts its timings and success
 * into the run. A resumable item first loses the chunks after its last completed page: with 12
 * done, those from page 13 on. An error is thrown on to the caller.
 */
import type { ComposeItem } from '../sources/readItem.ts'
import type { ItemComposeOptions } from './composeItem.ts'
import type { StackRun } from './stackRun.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { askStore } from '../retrieval/askStore.ts'
import { isResumable } from '../sources/readItem.ts'
import { composeItem, deleteItemChunks } from './composeItem.ts'
import { addTimings } from './composeTimings.ts'

/** What an earlier run stored stays until there is something to put in its place. */
export async function composeFresh(run: StackRun, item: ComposeItem, options: ItemComposeOptions = {}): Promise<void> {
  const { knowledgeStackId, timings, failures } = run
  const lastCompletedPage = isResumable(item) ? options.lastCompletedPage : undefined
  let isReplaced = false
  if (lastCompletedPage)
    await askStore('deleteChunksByItemIdFromPage', { knowledgeStackId, itemId: item.id, pageNumber: lastCompletedPage + 1 })
  try {
    const itemTimings = await composeItem(run, item, {
      ...options,
      lastCompletedPage,
      onPageStored(page) {
        isReplaced = true
        options.onPageStored?.(page)
      },
    })
    addTimings(timings, itemTimings)
    failures.recordSuccess()
  }
  catch (error) {
    // Without this, an item that cannot be resumed would stay half replaced. If nothing was
    // replaced yet, the earlier chunks stay.
    if (isReplaced && !isResumable(item))
      await deleteItemChunks(knowledgeStackId, [item.id]).catch(failure => logWarn('[ks2] clean-up after a failure failed', failure))
    throw error
  }
}
