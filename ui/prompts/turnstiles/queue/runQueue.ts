import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { QueuedStep, QueueState, SendStep } from './queueState.ts'
import { runJob } from '#ui/core/background/jobs.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { tellError } from '#ui/core/notices/toast.ts'
import { attemptStep } from './attemptStep.ts'
import { findQuestion } from './questions.ts'
import { forgetLeftLoops } from './queueLoops.ts'
import { resetStep } from './queueState.ts'

/** All steps wait again, and what earlier ones have left is forgotten. */
export function beginPass({ steps, answered, variables }: QueueState): void {
  steps.value.forEach(resetStep)
  answered.clear()
  const typed = variables.userInputVariables.value
  variables.clearVariables()
  variables.setUserInputVariables(typed)
}

/** A run that the user starts asks anew; between its rounds what was typed stays. */
export function beginNewRun({ steps, variables, currentRounds }: QueueState): void {
  currentRounds.value = 0
  variables.forgetUserInput()
  steps.value.forEach(step => Object.assign(step, { isAsked: false, files: undefined }))
}

/** Whether the user has to be asked before the step. */
function lacksValues(queue: QueueState, step: QueuedStep): boolean {
  queue.question.value = findQuestion(queue, step)
  return queue.question.value.length > 0
}

/** Drops the question, since its step may be gone. The next run asks again for what it needs. */
export const stopAsking = ({ question }: QueueState): void => void (question.value = [])

/** A run pauses so that its user can correct a reply; what follows works with the text as it is now. */
async function takeCorrection({ lastReply, readLastReply, variables, captureOutput }: QueueState, isCaptured: boolean): Promise<void> {
  const last = lastReply.value
  const text = readLastReply()
  if (!last || text === undefined || text === last.text)
    return
  lastReply.value = { ...last, text }
  variables.trackLastMessages(undefined, text)
  if (isCaptured)
    await captureOutput(last.entry, text)
}

/** Waits, and pauses the run, as the step says. */
async function rest({ delay, isPausing }: QueueState, { delayInSeconds, pauseAfter }: TurnstileEntry, isCurrent: () => boolean): Promise<void> {
  if (isCurrent() && delayInSeconds)
    await delay.executeDelay(delayInSeconds)
  if (isCurrent() && pauseAfter)
    isPausing.value = true
}

async function runSteps(queue: QueueState, send: SendStep, left?: QueuedStep): Promise<void> {
  const { waitingEntries, currentRounds, roundsToRun } = queue
  const isCurrent = queue.beginRun()
  queue.isUnderWay.value = true
  // A checkpoint's variables stay as the user left them there.
  try {
    await takeCorrection(queue, !left)
  }
  catch (error) {
    tellError((error as Error).message)
    return isCurrent() ? queue.halt('paused') : undefined
  }
  if (left)
    await rest(queue, left.entry, isCurrent)
  while (isCurrent()) {
    const step = waitingEntries.value[0]
    if (!step) {
      currentRounds.value++
      // An empty field means one round.
      if (currentRounds.value >= (roundsToRun.value || 1)) {
        queue.isUnderWay.value = false
        return queue.halt('idle')
      }
      beginPass(queue)
      continue
    }
    forgetLeftLoops(queue)
    if (queue.isPausing.value || lacksValues(queue, step))
      return queue.halt('paused')
    const isOver = await attemptStep(queue, step, send, isCurrent)
    if (queue.checkpoint.value)
      return
    if (isOver)
      await rest(queue, step.entry, isCurrent)
  }
}

/** A reply that is on its way comes to its end, and nothing follows it. */
export function stopQueue(queue: QueueState): void {
  const { checkpoint, delay } = queue
  delay.skipDelay()
  if (checkpoint.value)
    checkpoint.value.status = 'waiting'
  checkpoint.value = undefined
  stopAsking(queue)
  queue.halt('idle')
}

/** `left` is the checkpoint after which the run goes on. */
export function runQueue(queue: QueueState, send: SendStep, left?: QueuedStep): Promise<void> {
  const letGo = queue.keepSplit()
  // As a job, the run makes the page ask before it is left, also between two steps.
  return runJob({ name: t('turnstile.title'), isQuiet: true }, ({ signal }) => {
    signal.addEventListener('abort', () => stopQueue(queue))
    return runSteps(queue, send, left)
  }).finally(letGo)
}

/** The checkpoint has its answer; `leave` may skip steps behind it. */
export async function leaveCheckpoint(queue: QueueState, send: SendStep, leave?: (step: QueuedStep) => void): Promise<void> {
  const step = queue.checkpoint.value
  if (!step)
    return logWarn('No pending checkpoint to resolve')
  step.status = 'completedWithSuccess'
  queue.checkpoint.value = undefined
  queue.answered.add(step.id)
  leave?.(step)
  await runQueue(queue, send, step)
}
