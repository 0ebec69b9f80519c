import type { KnowledgeStackStatus } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import { countSearchableChunks, getKnowledgeStackIndexState, itemsOf, needsEmbeddingIndexRebuild, needsProcessing } from '../records/indexState.ts'
import { countFailedItems } from '../records/processingErrors.ts'

/** What a stack needs next. Texts: `knowledgeStack.compose.<phase>`. */
export interface ComposeState {
  phase: 'empty' | 'composing' | 'paused' | 'rebuild' | 'queued' | 'ready' | 'nothingFound' | 'classic'
  queued: number
  failed: number
  chunks: number
}

export function composeStateOf(stack: KnowledgeStackRow, liveStatus?: KnowledgeStackStatus): ComposeState {
  const queued = itemsOf(stack).filter(item => needsProcessing(item) && item.watchMode !== 'ignore').length
  const figures = { queued, failed: countFailedItems(stack), chunks: countSearchableChunks(stack) }
  const phase = (): ComposeState['phase'] => {
    const state = getKnowledgeStackIndexState(stack)
    if (liveStatus === 'processing')
      return 'composing'
    if (state === 'classic' || state === 'classicMigrationBlocked')
      return 'classic'
    if (itemsOf(stack).length === 0)
      return 'empty'
    if (needsEmbeddingIndexRebuild(stack) && stack.vectorInfo)
      return 'rebuild'
    if (queued > 0)
      return stack.status === 'paused' || stack.status === 'aborted' ? 'paused' : 'queued'
    return figures.chunks > 0 ? 'ready' : 'nothingFound'
  }
  return { phase: phase(), ...figures }
}
