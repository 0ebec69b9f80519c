/*
 * Keeps in memory, per source and per stack, the status that screens show while composes run,
 * along with the means to stop those composes. A run reports into the item map through
 * updateItemStatus, and clean-ups take entries out again through forgetItems, which saves the
 * position of paused ones. Pausing and aborting share one path: the reason for the stop is noted,
 * the entries are changed, and then the abort signal of the run fires. Whoever handles that signal
 * can ask getInterruptStatus whether it was a pause or an abort. That note stays until
 * clearInterruptStatus is called, so it has to be cleared before the next run of the same stack.
 */
import type { KnowledgeStackItemStatus, KnowledgeStackStatus } from '#ui/data/schema/knowledgeRecords.ts'
import type { InterruptStatus } from '../composing/endRun.ts'
import type { RunProgress } from '../composing/runMeter.ts'
import type { ItemStatusUpdate } from '../composing/stackRun.ts'
import { defineStore } from 'pinia'
import { ref } from 'vue'

/**
 * An entry without knowledgeStackId belongs to no stack: interrupting a stack passes it by, and so
 * do the clean-ups that look for one stack or for missing stacks.
 */
export interface ItemEntry { status: KnowledgeStackItemStatus, progress: number, message?: string, knowledgeStackId?: string, current?: number, total?: number }

/**
 * What clearCompletedItems may drop. Failed, paused and waiting sources are not among these, so
 * their entries outlive that clean-up.
 */
const SETTLED: KnowledgeStackItemStatus[] = ['completed', 'lockedTemporary', 'lockedPermanent']

/** What running composes do now, for the screens. Nothing of it is stored. */
export const useKnowledgeStackV2ProcessingStore = defineStore('knowledgeStackV2Processing', () => {
  const itemsProcessingStatus = ref(new Map<string, ItemEntry>())
  const knowledgeStackProcessingStatus = ref(new Map<string, KnowledgeStackStatus>())
  /** How far each stack has come that is being composed. */
  const runs = ref(new Map<string, RunProgress>())
  /** Sources that could not be looked at, such as a folder that has another name now. */
  const awayItems = ref(new Set<string>())
  /** How far paused sources had come when their run ended. Only their stored status says whether they still are paused. */
  const pausedAt = ref(new Map<string, ItemEntry>())
  // Neither this map nor the controllers are refs, so a screen that reads them is not told when
  // they change.
  const interrupts = new Map<string, InterruptStatus>()
  const controllers = new Map<string, AbortController>()

  // Merges an update into the entry. Fields given as undefined are dropped first, so they cannot
  // wipe what is known: an entry at progress 40 that gets status 'processing' and progress
  // undefined stays at 40. Progress is 0 only when neither the entry nor the update has one.
  function updateItemStatus({ itemId, ...given }: Omit<Partial<ItemStatusUpdate>, 'status'> & { itemId: string, status: KnowledgeStackItemStatus }): void {
    const before = itemsProcessingStatus.value.get(itemId)
    const defined = Object.fromEntries(Object.entries(given).filter(([, value]) => value !== undefined)) as Pick<ItemEntry, 'status'>
    itemsProcessingStatus.value.set(itemId, { progress: 0, ...before, ...defined })
    if (given.status === 'completed')
      awayItems.value.delete(itemId)
  }

  // Deleting from a Map while looping over it is allowed, and the entries still to come are
  // visited all the same.
  function forgetItems(matches: (entry: ItemEntry) => boolean): void {
    for (const [id, entry] of itemsProcessingStatus.value) {
      if (!matches(entry))
        continue
      // Without a total, or with a total of 0, there is no position worth keeping.
      if (entry.status === 'paused' && entry.total)
        pausedAt.value.set(id, entry)
      itemsProcessingStatus.value.delete(id)
    }
  }

  function interrupt(knowledgeStackId: string, status: InterruptStatus, reason?: string): AbortController | undefined {
    const controller = controllers.get(knowledgeStackId)
    interrupts.set(knowledgeStackId, status)
    // An abort also takes in sources that were paused already, while a pause leaves those as they
    // are. Finished and failed sources keep their status in both cases.
    const inFlight = ['processing', 'pending', ...status === 'aborted' ? ['paused'] : []]
    for (const [id, entry] of itemsProcessingStatus.value) {
      if (entry.knowledgeStackId === knowledgeStackId && inFlight.includes(entry.status))
        itemsProcessingStatus.value.set(id, { ...entry, status, message: reason ?? entry.message })
    }
    knowledgeStackProcessingStatus.value.set(knowledgeStackId, status)
    // Comes last because abort listeners run at once, inside this call: they must find the
    // interrupt status and the entries already changed. Without a controller only the statuses
    // change, and the caller gets undefined.
    controller?.abort()
    return controller
  }

  return {
    itemsProcessingStatus,
    knowledgeStackProcessingStatus,
    runs,
    awayItems,
    pausedAt,
    noteWhetherAway: (itemId: string, isAway: boolean) => void (isAway ? awayItems.value.add(itemId) : awayItems.value.delete(itemId)),
    updateItemStatus,
    updateKnowledgeStackStatusInMemory: ({ knowledgeStackId, status }: { knowledgeStackId: string, status: KnowledgeStackStatus }) =>
      void knowledgeStackProcessingStatus.value.set(knowledgeStackId, status),
    getItemStatus: (itemId: string) => itemsProcessingStatus.value.get(itemId),
    getKnowledgeStackStatus: (id: string) => knowledgeStackProcessingStatus.value.get(id),
    clearItemStatus: (itemId: string) => void itemsProcessingStatus.value.delete(itemId),
    clearKnowledgeStackStatus: (id: string) => void knowledgeStackProcessingStatus.value.delete(id),
    clearItemsByKnowledgeStackId: (id: string) => forgetItems(({ knowledgeStackId }) => knowledgeStackId === id),
    clearMissingKnowledgeStacks(ids: ReadonlySet<string>): void {
      forgetItems(({ knowledgeStackId }) => knowledgeStackId !== undefined && !ids.has(knowledgeStackId))
      for (const id of knowledgeStackProcessingStatus.value.keys()) {
        if (!ids.has(id))
          knowledgeStackProcessingStatus.value.delete(id)
      }
    },
    clearCompletedItems: (id?: string) =>
      forgetItems(({ status, knowledgeStackId }) => SETTLED.includes(status) && (id === undefined || knowledgeStackId === id)),
    resetItemsForProcessing({ itemIds, knowledgeStackId }: { itemIds: string[], knowledgeStackId: string }): void {
      for (const itemId of itemIds) {
        // A source that starts again from the beginning must not show where an earlier pause had
        // left it.
        pausedAt.value.delete(itemId)
        updateItemStatus({ itemId, knowledgeStackId, status: 'pending', progress: 0, current: 0, total: 0 })
      }
    },
    getInterruptStatus: (id: string) => interrupts.get(id),
    clearInterruptStatus: (id: string) => void interrupts.delete(id),
    /** An older run of the same stack ends. */
    createAbortController({ knowledgeStackId }: { knowledgeStackId: string }): AbortController {
      controllers.get(knowledgeStackId)?.abort()
      const controller = new AbortController()
      controllers.set(knowledgeStackId, controller)
      return controller
    },
    getAbortController: (id: string) => controllers.get(id),
    cleanupAbortController: (id: string) => void controllers.delete(id),
    abortProcessing: ({ knowledgeStackId, reason }: { knowledgeStackId: string, reason?: string }) => interrupt(knowledgeStackId, 'aborted', reason),
    pauseProcessing: ({ knowledgeStackId, reason }: { knowledgeStackId: string, reason?: string }) => interrupt(knowledgeStackId, 'paused', reason),
  }
})
