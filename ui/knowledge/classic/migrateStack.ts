import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { queueForNewStore } from '../composing/queuedItems.ts'
import { isProtected, itemsOf } from '../records/indexState.ts'
import { changeKnowledgeStack, fetchKnowledgeStackById, ITEM_LISTS, stillThere } from '../records/knowledgeStacks.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { takeOverCopies } from './classicCopies.ts'
import { findLostSources } from './findLostSources.ts'

/** Makes a stack one that is composed here. All its sources wait for that; until it has been done, the old store stays. */
export async function migrateStack(id: string): Promise<KnowledgeStackRow> {
  const stack = stillThere(await fetchKnowledgeStackById(id))
  if (!hasClassicStore(stack))
    return stack
  // Archives of older versions also name copies of sources that they do not hold.
  if (isProtected(stack) || (await findLostSources(stack)).some(({ processingStatus }) => processingStatus === 'lockedPermanent'))
    throw new Error(t('knowledgeStack.migrate.blocked'))
  await takeOverCopies(stack, itemsOf(stack))
  const now = new Date().toISOString()
  return stillThere(
    await changeKnowledgeStack(id, current => ({
      ...Object.fromEntries(ITEM_LISTS.map(list => [list, (current[list] ?? []).map(item => queueForNewStore(item, 'needsReprocessing'))])),
      status: 'needsReprocessing',
      vectorInfo: null,
      extras: {
        ...current.extras,
        ks2: {
          pinnedAt: current.extras?.pinnedAt,
          archivedAt: current.extras?.archivedAt,
          ...current.extras?.ks2 as object,
          version: 2,
          upgradedAt: now,
          upgradedBy: 'upgrade',
          vectorStore: 'sqlite-vec',
        },
        classicStoreId: id,
        composeStatsInvalid: true,
        composeStatsInvalidatedAt: now,
        composeStatsInvalidatedReason: 'Upgraded to v2',
      },
    })),
  )
}
