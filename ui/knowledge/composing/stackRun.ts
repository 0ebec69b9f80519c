import type { KnowledgeStackConversation, KnowledgeStackFile, KnowledgeStackItemStatus } from '#ui/data/schema/knowledgeRecords.ts'
import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { ComposeRun } from './composeItem.ts'
import type { ComposeTimings } from './composeTimings.ts'
import type { createProgressNotes } from './progressNotes.ts'
import type { createRunFailures } from './runFailures.ts'

export interface ItemStatusUpdate {
  itemId: string
  knowledgeStackId: string
  status: KnowledgeStackItemStatus
  progress: number
  message?: string
  current?: number
  total?: number
}

/** One compose of a stack, as all that take part in it know it. */
export interface StackRun extends ComposeRun {
  /** The stack as it was when the run began. */
  stack: KnowledgeStackRow
  workspaceSlug: string
  begunAt: number
  /** False while another workspace is open: nothing of this run belongs there. */
  isInWorkspace: () => boolean
  /** Whether the stack still has the item: removed items are no longer sent to an embedding service. */
  hasItem: (itemId: string) => boolean
  /** Whether the run begins nothing more. */
  isOver: () => boolean
  tell: (itemId: string, status: KnowledgeStackItemStatus, progress: number, more?: Partial<ItemStatusUpdate>) => void
  failures: ReturnType<typeof createRunFailures>
  notes: ReturnType<typeof createProgressNotes>
  timings: ComposeTimings
  /** Sources as they were when they were read, so that later changes show. */
  readSources: Map<string, Partial<KnowledgeStackFile> | Partial<KnowledgeStackConversation>>
  /** Up to which page a PDF is stored that was not finished. */
  checkpoints: Map<string, number>
}

/** While some wait for the model, others are read and stored. */
export const FILES_AT_ONCE = 8

/** Works on several items at once, until all are done or the run is over. */
export async function workThrough<T>({ isOver }: StackRun, items: readonly T[], atOnce: number, work: (item: T) => Promise<void>): Promise<void> {
  const queue = items.values()
  const ends = await Promise.allSettled(Array.from({ length: atOnce }, async () => {
    for (const item of queue) {
      if (isOver())
        break
      await work(item)
    }
  }))
  for (const end of ends) {
    if (end.status === 'rejected')
      throw end.reason
  }
}
