import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ItemList } from '../records/knowledgeStacks.ts'
import type { StacksState } from './stacksState.ts'
import { ref } from 'vue'
import { Result } from '#ui/core/result.ts'
import { countStored } from '../composing/endRun.ts'
import { countSearchableChunks, needsEmbeddingIndexRebuild } from '../records/indexState.ts'
import { fetchComposeProgress, fetchKnowledgeStackById } from '../records/knowledgeStacks.ts'
import { composeQueuedItems } from './composeQueuedItems.ts'
import { forceCompose } from './forceCompose.ts'
import { markStackItemsForReprocessing } from './itemActions.ts'
import { useKnowledgeStackV2ProcessingStore } from './processingStore.ts'
import { recoverInterruptedCompose } from './recoverInterruptedCompose.ts'
import { writeStack } from './writeStack.ts'

/** Begins and ends the composes of stacks: one for each at a time. */
export function createStackComposes(state: StacksState) {
  const { applyUpdatedStack, attempt, errorMessage } = state
  const processing = useKnowledgeStackV2ProcessingStore()
  const isComposing = ref(false)
  /** What is being composed now. */
  const composes = new Map<string, Promise<unknown>>()

  function forceComposeKnowledgeStackV2({ id }: Pick<KnowledgeStackRow, 'id'>, signal?: AbortSignal): Promise<Result<KnowledgeStackRow>> {
    return attempt('Failed to force compose knowledge stack', async () => {
      const row = await forceCompose(id, signal)
      applyUpdatedStack(row)
      return row
    })
  }

  /** The new model may take its time for its first answer. */
  async function rebuildIndex({ id }: KnowledgeStackRow, signal: AbortSignal): Promise<Result<KnowledgeStackRow>> {
    processing.updateKnowledgeStackStatusInMemory({ knowledgeStackId: id, status: 'processing' })
    const prepared = await forceComposeKnowledgeStackV2({ id }, signal)
    processing.clearKnowledgeStackStatus(id)
    return prepared
  }

  /** What an earlier run or a lost store has left undone is put right first. */
  async function prepareStack(id: string, signal: AbortSignal): Promise<Result<KnowledgeStackRow>> {
    const stored = id ? await fetchKnowledgeStackById(id) : null
    if (!stored)
      return Result.err(new Error('Knowledge Stack must be saved before composing'))
    // A run that broke, as on a full disk, could not tell the stack what it had done.
    let stack = await recoverInterruptedCompose(stored, await fetchComposeProgress(id))
    // A store that was lost would be made anew with no more than what is queued now.
    const counts = countSearchableChunks(stack) > 0 ? await countStored(id).catch(() => undefined) : undefined
    if (counts?.totalFiles === 0)
      stack = await writeStack(id, { extras: { ...stack.extras, embeddingIndexNeedsRebuild: true } }, 'Knowledge Stack not found')
    return needsEmbeddingIndexRebuild(stack) ? rebuildIndex(stack, signal) : Result.ok(stack)
  }

  async function compose(id: string, abortSignal: AbortSignal): Promise<Result<KnowledgeStackRow>> {
    const prepared = await prepareStack(id, abortSignal)
    return prepared.isOk ? composeQueuedItems(state, prepared.value, abortSignal) : prepared
  }

  function composeKnowledgeStackV2({ id }: Pick<KnowledgeStackRow, 'id'>): Promise<Result<KnowledgeStackRow>> {
    if (composes.has(id))
      return Promise.resolve(Result.err(new Error('This Knowledge Stack is being composed already')))
    processing.clearInterruptStatus(id)
    const { signal } = processing.createAbortController({ knowledgeStackId: id })
    const composed = compose(id, signal).finally(() => {
      processing.cleanupAbortController(id)
      processing.clearInterruptStatus(id)
      composes.delete(id)
      isComposing.value = composes.size > 0
    })
    composes.set(id, composed)
    isComposing.value = true
    return composed
  }

  /** Resolves when nothing composes the stack any more; nothing when nothing does. */
  const whenComposed = (id: string): Promise<unknown> | undefined => composes.get(id)

  /** Ends it before the stack goes: its next write would make the store anew. */
  async function endComposes(ids: string[]): Promise<void> {
    const running = ids.filter(id => composes.has(id))
    running.forEach(knowledgeStackId => processing.abortProcessing({ knowledgeStackId }))
    await Promise.all(running.map(whenComposed))
  }

  async function abortKnowledgeStackV2Compose(knowledgeStackId: string, reason?: string): Promise<void> {
    processing.abortProcessing({ knowledgeStackId, reason })
    if (processing.getAbortController(knowledgeStackId))
      return
    const stack = await fetchKnowledgeStackById(knowledgeStackId)
    if (stack?.status === 'paused' || stack?.status === 'processing')
      applyUpdatedStack(await writeStack(knowledgeStackId, { status: 'aborted' }, 'Knowledge Stack not found'))
  }

  async function markItemForReprocessing({ knowledgeStackId, itemId, itemType }: { knowledgeStackId: string, itemId: string, itemType: ItemList }): Promise<Result<KnowledgeStackRow>> {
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
    pauseKnowledgeStackV2Compose: (knowledgeStackId: string) => void processing.pauseProcessing({ knowledgeStackId }),
    markItemForReprocessing,
  }
}
