import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { QueuedStep, QueueState } from './queueState.ts'
import { resetStep } from './queueState.ts'

const DEFAULT_ITERATIONS = 3

function isLoopMark({ entry }: QueuedStep, type: 'loopStart' | 'loopEnd', loopId: string): boolean {
  return Boolean(entry.isMeta && entry.type === type && entry.loopId === loopId)
}

/** Skipped steps count, too: a loop whose end is skipped runs once. */
const isStillToCome = ({ status }: QueuedStep): boolean => status === 'waiting' || status === 'skipped'

/** Answers whether the loop has an end; without one it does not begin. */
export function enterLoop(
  { loops, steps }: QueueState,
  start: QueuedStep,
  { loopId, maxIterations, exitCondition }: Extract<TurnstileEntry, { type: 'loopStart' }>,
): boolean {
  if (!steps.value.slice(steps.value.indexOf(start) + 1).some(later => isStillToCome(later) && isLoopMark(later, 'loopEnd', loopId)))
    return false
  if (!loops.findActiveLoop(loopId))
    loops.pushActiveLoop({ loopId, currentIteration: 1, maxIterations: maxIterations ?? DEFAULT_ITERATIONS, exitCondition })
  return true
}

/** Answers whether the loop goes round once more. */
export function repeatLoop({ loops, steps }: QueueState, end: QueuedStep, loopId: string, isOver: boolean): boolean {
  if (!loops.findActiveLoop(loopId))
    return false
  if (isOver) {
    loops.popActiveLoop(loopId)
    return false
  }
  loops.incrementLoopIteration(loopId)
  const last = steps.value.indexOf(end)
  const first = steps.value.findLastIndex((step, index) => index < last && isLoopMark(step, 'loopStart', loopId))
  steps.value.slice(first + 1, last).forEach(resetStep)
  return true
}

/** A jump, a removed step or a new pass may have led out of a loop. The same turnstile can stand in the queue twice. */
export function forgetLeftLoops({ loops, steps }: QueueState): void {
  const next = steps.value.findIndex(({ status }) => status === 'waiting')
  for (const { loopId } of loops.activeLoops.value) {
    const isInside = steps.value.some((step, index) => index >= next && isStillToCome(step) && isLoopMark(step, 'loopEnd', loopId)
      && (steps.value.slice(0, index).findLast(before => isLoopMark(before, 'loopStart', loopId))?.status ?? 'waiting') !== 'waiting')
    if (!isInside)
      loops.popActiveLoop(loopId)
  }
}
