import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'
import type { WatchComposeSchedule } from './composeSchedule.ts'
import { until } from '@vueuse/core'
import { afterTime } from '#ui/core/background/afterTime.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { useWorkspaceLockStore } from '#ui/data/lock/workspaceLockStore.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'
import { hasClassicStore } from '../records/nextGenMarker.ts'
import { isStoppedByUser } from '../records/usersPause.ts'
import { useKnowledgeStackV2Store } from '../store/knowledgeStacksStore.ts'
import { FOLLOWED_LISTS, followedItemsOf, isFollowing } from './changedSources.ts'
import { scheduleOf, WATCH_COMPOSE_DELAYS } from './composeSchedule.ts'
import { tellClassicFailures } from './tellClassicFailures.ts'

/** Composes the stacks whose sources have changed, each by its schedule. */
export function createComposeTimers(isInWorkspace: () => boolean) {
  const store = useKnowledgeStackV2Store()
  const workspaces = useWorkspacesStore()
  const lock = useWorkspaceLockStore()
  const timers = new Map<string, { stop: () => void, schedule: WatchComposeSchedule }>()

  /** Whether the user has stopped the compose, and also has to resume it. A run that paused by itself is tried again with the next change. Nobody can resume a classic stack. */
  const isStopped = (stack: KnowledgeStackRow) => !hasClassicStore(stack) && isStoppedByUser(stack)
  const isWaitingForUser = (stack: KnowledgeStackRow) => !isFollowing(stack) || isStopped(stack)

  async function composeNow(stackId: string): Promise<void> {
    timers.delete(stackId)
    // Locked keys would fail every source, and during a transition nothing may be written.
    await until(() => lock.isWorkspaceLocked || workspaces.workspaceDbTransitionInProgress).toBe(false)
    // Nothing to do when a run goes on now: it began after the change and has it in its queue.
    const stack = store.knowledgeStacksById.get(stackId)
    if (!isInWorkspace() || !stack || isWaitingForUser(stack) || store.whenComposed(stackId))
      return
    const begunAt = new Date().toISOString()
    const composed = await store.composeKnowledgeStackV2ById(stackId)
    if (composed.isErr)
      logWarn('[ks2] background compose failed', { knowledgeStackId: stackId, error: composed.error })
    if (hasClassicStore(stack))
      await tellClassicFailures(stack, composed, begunAt)
  }

  /** Changes that come close together are composed together. The time counts from the first of them, also while the program does not run. */
  function queueCompose(stackId: string): boolean {
    const stack = store.knowledgeStacksById.get(stackId)
    if (!stack || isWaitingForUser(stack))
      return false
    const schedule = scheduleOf(stack)
    const delay = WATCH_COMPOSE_DELAYS[schedule]
    // A time to come was noted by a wrong clock.
    const waited = Math.max(0, Date.now() - Date.parse(String(stack.extras?.composeStatsInvalidatedAt)) || 0)
    const pending = timers.get(stack.id)
    if (pending && delay !== null && schedule !== 'immediate' && pending.schedule === schedule)
      return true
    pending?.stop()
    timers.delete(stack.id)
    if (delay === null)
      return false
    timers.set(stack.id, { stop: afterTime(Math.max(WATCH_COMPOSE_DELAYS.immediate, delay - waited), () => void composeNow(stack.id)), schedule })
    return true
  }

  /** Composes waiting changes by the stack's present schedule. */
  function queueWaiting(stack: KnowledgeStackRow): void {
    const hasWaiting = (list: typeof FOLLOWED_LISTS[number]) =>
      followedItemsOf(stack, list).some(item => item.processingStatus === 'needsReprocessing' && (list === 'files' || item.watchMode === 'watchCompose'))
    if (timers.has(stack.id) || FOLLOWED_LISTS.some(hasWaiting))
      queueCompose(stack.id)
  }

  return { queueCompose, queueWaiting, stop: () => timers.forEach(({ stop }) => stop()) }
}
