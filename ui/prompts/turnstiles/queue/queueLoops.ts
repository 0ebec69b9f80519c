import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { QueuedStep, QueueState } from './queueState.ts'
import { resetStep } from './queueState.ts'

const DEFAULT_ITERATIONS = 3

const isLoopMark = ({ entry }: QueuedStep, type: 'loopStart' | 'loopEnd', loopId: string): boolean => Boolean(entry.isMeta && entry.type === type && entry.loopId === loopId)

/** Answers whether the loop has an end; without one it does not begin. */
export function enterLoop({ loops, waitingAfter }: QueueState, start: QueuedStep, { loopId, maxIterations, exitCondition }: Extract<TurnstileEntry, { type: 'loopStart' }>): boolean {
  if (!waitingAfter(start).some(later => isLoopMark(later, 'loopEnd', loopId)))
    return false
  if (!loops.findActiveLoop(loopId))
    loops.pushActiveLoop({ loopId, currentIteration: 1, maxIterations: maxIterations ?? DEFAULT_ITERATIONS, exitCondition })
  return true
}

/** Answers whether the loop goes round once more. */
export function repeatLoop({ loops, steps, variables }: QueueState, end: QueuedStep, loopId: string): boolean {
  if (!loops.findActiveLoop(loopId))
    return false
  if (loops.checkLoopExit(loopId, variables)) {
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
  for (const { loopId } of loops.activeLoops.value) {
    const isInside = steps.value.some((step, index) => step.status === 'waiting' && isLoopMark(step, 'loopEnd', loopId)
      && (steps.value.slice(0, index).findLast(before => isLoopMark(before, 'loopStart', loopId))?.status ?? 'waiting') !== 'waiting')
    if (!isInside)
      loops.popActiveLoop(loopId)
  }
}
