/*
 * Carries out one step of a running queue and reports whether the queue may go past it. Steps that
 * steer the queue, such as conditions, loops and checkpoints, are handled here, and the others are
 * sent. After a wait, the caller's check tells whether this run still counts; if not, the queue is
 * left alone. A failure leads to one more attempt if the error handling allows it, and otherwise
 * halts the queue.
 */
import type { TurnstileBranch } from '#ui/data/schema/turnstileEntries.ts'
import type { QueuedStep, QueueState, SendStep } from './queueState.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { matchTextCondition } from '../../steps/conditions.ts'
import { parsePromptVariable } from '../../steps/promptVariables.ts'
import { SlowPatternError } from '../../steps/searchPattern.ts'
import { enterLoop, repeatLoop } from './queueLoops.ts'
import { errorHandlingOf, ObstacleError, sendQueuedStep } from './sendQueuedStep.ts'
import { jumpToLabel, skipNext } from './skipSteps.ts'

/**
 * With no branch chosen nothing happens, and the queue goes on to the following step. Skipping
 * without a number skips one.
 */
function takeBranch(
  queue: QueueState,
  step: QueuedStep,
  branch: TurnstileBranch | undefined,
  { skipCount = 1, gotoLabel }: { skipCount?: number, gotoLabel?: string },
): void {
  if (branch === 'skipNext')
    skipNext(queue, step, skipCount)
  if (branch === 'gotoLabel')
    jumpToLabel(queue, step, gotoLabel)
  if (branch === 'pause')
    queue.isPausing.value = true
  if (branch === 'stop')
    queue.halt('idle')
}

/** Answers whether the step is over. */
async function perform(queue: QueueState, step: QueuedStep, send: SendStep, isCurrent: () => boolean): Promise<boolean> {
  const { entry } = step
  const { answered, checkpoint, loops, state, variables } = queue
  if (!entry.isMeta)
    return sendQueuedStep(queue, step, send, isCurrent)
  switch (entry.type) {
    case 'if': {
      // The queue may have been stopped or moved on during the wait, so the branch is taken only
      // after the check.
      const holds = await matchTextCondition(entry.condition, variables)
      if (!isCurrent())
        return false
      takeBranch(queue, step, holds ? entry.onPass : entry.onFail, entry)
      return true
    }
    case 'loopStart':
      if (!enterLoop(queue, step, entry))
        throw new ObstacleError(t('turnstile.loopWithoutEnd', { loop: entry.loopId }))
      return true
    case 'loopEnd': {
      const exit = await loops.checkLoopExit(entry.loopId, variables)
      if (!isCurrent())
        return false
      // Anything but an exact false is passed on as true, a missing answer included.
      const isRepeated = repeatLoop(queue, step, entry.loopId, exit !== false)
      // Even an empty loop must let the page react to Stop.
      if (isRepeated)
        await new Promise(resolve => setTimeout(resolve))
      // A loop end that sends the queue back is not over, so it returns to waiting and is done
      // again after the next round.
      return !isRepeated
    }
    case 'checkpoint':
      // In a loop, the checkpoint asks again. The steps before it could still use the last answer.
      if (answered.delete(step.id))
        entry.promptForVariables?.forEach(text => variables.forgetVariable(parsePromptVariable(text)?.name))
      // The step is not over until the checkpoint is answered, so the queue stays at it.
      checkpoint.value = step
      state.value = 'checkpoint'
      return false
    default:
      return sendQueuedStep(queue, step, send, isCurrent)
  }
}

/** Does a step, and tries again as the step or the queue wants it. Answers whether it is over. */
export async function attemptStep(queue: QueueState, step: QueuedStep, send: SendStep, isCurrent: () => boolean): Promise<boolean> {
  step.status = 'running'
  step.error = undefined
  try {
    const isOver = await perform(queue, step, send, isCurrent)
    // A step that has become the checkpoint keeps its running status while it waits for the
    // answer.
    if (queue.checkpoint.value !== step)
      step.status = isOver ? 'completedWithSuccess' : 'waiting'
    return isOver
  }
  catch (error) {
    logWarn('A step of a turnstile failed', error)
    // The attempt count starts at 0 and is set to 1 before the retry, so a second failure falls
    // through to the halt.
    if (isCurrent() && step.attempts === 0 && errorHandlingOf(queue, step.entry) !== 'stop') {
      step.attempts = 1
      return attemptStep(queue, step, send, isCurrent)
    }
    step.status = 'completedWithErrors'
    // The cause says more than the message wrapped around it, so it is shown first if there is
    // one.
    step.error = error instanceof Error ? String(error.cause ?? error.message) : String(error)
    // These two kinds are also announced in a toast; for other errors the text on the step has to
    // do.
    if (error instanceof ObstacleError || error instanceof SlowPatternError)
      useAppToast().add({ severity: 'error', summary: t('turnstile.stopped'), detail: step.error, life: 5000 })
    // A run that no longer counts must not halt the queue that has taken its place.
    if (isCurrent())
      queue.halt('idle')
    return false
  }
}
