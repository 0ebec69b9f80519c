import type { KnowledgeStackItem } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import type { StacksState } from './stacksState.ts'
import { ref } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { Result } from '#ui/core/result.ts'
import { takeOverCopies } from '../classic/classicCopies.ts'
import { countStored } from '../composing/endRun.ts'
import { isQueued } from '../composing/queuedItems.ts'
import { countSearchableChunks, itemsOf, needsEmbeddingIndexRebuild, withLostIndex } from '../records/indexState.ts'
import { changeKnowledgeStack, fetchComposeProgress, fetchKnowledgeStackById, ITEM_LISTS, withStatus } from '../records/knowledgeStacks.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { withUsersPause } from '../records/usersPause.ts'
import { composeQueuedItems } from './composeQueuedItems.ts'
import { forceCompose } from './forceCompose.ts'
import { markStackItemsForReprocessing } from './itemActions.ts'
import { markChangedSources } from './markChangedSources.ts'
import { useKnowledgeStackV2ProcessingStore } from './processingStore.ts'
import { recoverInterruptedCompose } from './recoverInterruptedCompose.ts'

const withoutPause = (item: KnowledgeStackItem) => item.processingStatus === 'paused' ? withStatus(item, 'aborted') : item

/** Begins and ends the composes of stacks: one for each at a time. */
export function createStackComposes(state: StacksState) {
  const { applyUpdatedStack, attempt, errorMessage } = state
  const processing = useKnowledgeStackV2ProcessingStore()
  const isComposing = ref(false)
  /** What is being composed now. */
  const composes = new Map<string, Promise<unknown>>()

  function forceComposeKnowledgeStackV2({ id }: Pick<KnowledgeStackRow, 'id'>, signal?: AbortSignal): Promise<Result<KnowledgeStackRow>> {
    return attempt(async () => {
      const row = await forceCompose(id, signal)
      applyUpdatedStack(row)
      return row
    })
  }

  /** Shows the stack as being composed during preparations, which may take long: the first answer of a new model, a look at huge folders. */
  async function showAsBegun<T>(knowledgeStackId: string, work: () => Promise<T>): Promise<T> {
    processing.updateKnowledgeStackStatusInMemory({ knowledgeStackId, status: 'processing' })
    return work().finally(() => processing.clearKnowledgeStackStatus(knowledgeStackId))
  }

  /** First puts right what an earlier run or a lost store has left undone. */
  async function prepareStack(id: string, comparesSources: boolean, signal: AbortSignal): Promise<Result<KnowledgeStackRow>> {
    const stored = id ? await fetchKnowledgeStackById(id) : null
    if (!stored)
      return Result.err(new Error(t('toolbox.studio.gone')))
    // A run that broke, as on a full disk, could not tell the stack what it had done.
    let stack = await recoverInterruptedCompose(stored, await fetchComposeProgress(id))
    // An older store is never made anew, since sources that have not changed may be gone.
    if (hasClassicStore(stack)) {
      return Result.from(async () => {
        // Fails when the store is missing, as after the restore of an old backup.
        if (countSearchableChunks(stack) > 0)
          await countStored(id)
        // The page of such a stack has no button to compose, so each run takes in all changes.
        return markChangedSources(await takeOverCopies(stack, itemsOf(stack).filter(isQueued)), signal)
      })
    }
    // A store that was lost would be made anew with no more than what is queued now.
    const counts = countSearchableChunks(stack) > 0 ? await countStored(id).catch(() => undefined) : undefined
    if (counts?.totalFiles === 0)
      stack = await changeKnowledgeStack(id, ({ extras }) => ({ extras: withLostIndex(extras) })) ?? stack
    if (needsEmbeddingIndexRebuild(stack))
      return showAsBegun(id, () => forceComposeKnowledgeStackV2({ id }, signal))
    return comparesSources ? showAsBegun(id, () => Result.from(() => markChangedSources(stack, signal))) : Result.ok(stack)
  }

  async function compose(id: string, comparesSources: boolean, abortSignal: AbortSignal): Promise<Result<KnowledgeStackRow>> {
    const prepared = await prepareStack(id, comparesSources, abortSignal)
    return prepared.isOk ? composeQueuedItems(state, prepared.value, abortSignal) : prepared
  }

  /** A compose that the user starts also takes in changes that nobody has noticed. */
  function composeKnowledgeStackV2({ id, comparesSources = false }: { id: string, comparesSources?: boolean }): Promise<Result<KnowledgeStackRow>> {
    if (composes.has(id))
      return Promise.resolve(Result.err(new Error(t('knowledgeStack.problems.beingComposed'))))
    processing.clearInterruptStatus(id)
    const { signal } = processing.createAbortController({ knowledgeStackId: id })
    const composed = compose(id, comparesSources, signal).finally(() => {
      processing.cleanupAbortController(id)
      processing.clearInterruptStatus(id)
      composes.delete(id)
      isComposing.value = composes.size > 0
    })
    composes.set(id, composed)
    isComposing.value = true
    return composed
  }

  /** Resolves when the running compose of a stack has ended. Answers nothing when none is running. */
  const whenComposed = (id: string): Promise<unknown> | undefined => composes.get(id)

  /** Ends composes before their stacks are deleted: the next write would make the store anew. */
  async function endComposes(ids: string[]): Promise<void> {
    const running = ids.filter(id => composes.has(id))
    running.forEach(knowledgeStackId => processing.abortProcessing({ knowledgeStackId }))
    await Promise.all(running.map(whenComposed))
  }

  async function abortKnowledgeStackV2Compose(knowledgeStackId: string, reason?: string): Promise<void> {
    processing.abortProcessing({ knowledgeStackId, reason })
    if (processing.getAbortController(knowledgeStackId))
      return
    const row = await changeKnowledgeStack(knowledgeStackId, stack =>
      stack.status !== 'paused' && stack.status !== 'processing'
        ? {}
        : {
            status: 'aborted',
            extras: withUsersPause(stack.extras),
            ...Object.fromEntries(ITEM_LISTS.map(list => [list, ((stack[list] ?? []) as KnowledgeStackItem[]).map(withoutPause)])),
          })
    if (row)
      applyUpdatedStack(row)
  }

  /** Noted with the stack: the watch leaves it alone until somebody resumes it. */
  async function pauseKnowledgeStackV2Compose(knowledgeStackId: string): Promise<void> {
    processing.pauseProcessing({ knowledgeStackId })
    await composes.get(knowledgeStackId)
    const row = await changeKnowledgeStack(knowledgeStackId, ({ status, extras }) => status === 'paused' ? { extras: withUsersPause(extras) } : {})
    if (row)
      applyUpdatedStack(row, true)
  }

  async function markItemForReprocessing(
    { knowledgeStackId, itemId, itemType }: { knowledgeStackId: string, itemId: string, itemType: ItemList },
  ): Promise<Result<KnowledgeStackRow>> {
    const marked = await markStackItemsForReprocessing(knowledgeStackId, [itemId], itemType)
    if (marked.isErr) {
      errorMessage.value = marked.error.message
      return marked
    }
    applyUpdatedStack(marked.value)
    processing.updateItemStatus({ itemId, knowledgeStackId, status: 'needsReprocessing', progress: 0 })
    if (!composes.has(knowledgeStackId))
      processing.updateKnowledgeStackStatusInMemory({ knowledgeStackId, status: 'needsReprocessing' })
    return marked
  }

  return {
    isComposing,
    whenComposed,
    endComposes,
    composeKnowledgeStackV2,
    composeKnowledgeStackV2ById: (id: string) => composeKnowledgeStackV2({ id }),
    forceComposeKnowledgeStackV2,
    abortKnowledgeStackV2Compose,
    pauseKnowledgeStackV2Compose,
    markItemForReprocessing,
  }
}
