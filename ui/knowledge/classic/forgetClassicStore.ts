import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { itemsOf } from '../records/indexState.ts'
import { hasClassicStore, keepsClassicStore } from '../records/nextGenMarker.ts'
import { deleteCopies } from './classicCopies.ts'

/** Deletes what an older version has made for a stack that needs it no longer. What cannot be removed only takes space. */
export async function forgetClassicStore(stack: KnowledgeStackRow): Promise<void> {
  if (!hasClassicStore(stack) && !keepsClassicStore(stack))
    return
  await requireDesktopApi()
    .sendAndReceive('knowledgeStack:deletePgliteDatabase', { knowledgeStackId: stack.id })
    .catch(error => logWarn('[ks2] delete classic store failed', error))
  await deleteCopies(itemsOf(stack))
}
