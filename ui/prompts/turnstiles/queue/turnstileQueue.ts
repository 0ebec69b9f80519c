/*
 * Builds the queue of one split: its steps, the state of its run, and the operations that fill,
 * run, pause, edit, keep and restore it. The state comes from `createQueueState`, and the imported
 * functions for running, asking and skipping get that same object, so they and the methods here
 * work on one set of refs. Entries come in through `enqueue`; `startRunning` prepares the steps
 * and hands them to `runQueue` with the caller's `send`. The computed flags follow from state and
 * statuses and guard the starting methods. `keep` and `restore` are a pair: one gathers a record,
 * the other writes it back.
 */
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { ActiveLoop } from '../../steps/loops.ts'
import type { StepSegment } from '../../steps/stepMarkers.ts'
import type { ErrorHandling, LastReply, QueuedStep, SendStep, Surroundings } from './queueState.ts'
import { computed, toRaw } from 'vue'
import { copyRecord } from '#ui/core/json.ts'
import { answerQuestion, nameQuestions } from './questions.ts'
import { createQueueState, resetStep } from './queueState.ts'
import { beginNewRun, beginPass, leaveCheckpoint, runQueue, stopAsking, stopQueue } from './runQueue.ts'
import { repeatsOf } from './sendQueuedStep.ts'
import { jumpToLabel, skipNext } from './skipSteps.ts'

/** How steps travel to other splits, and come from presets and studios. */
export interface TurnstileSyncState {
  entries: TurnstileEntry[]
  fallbackModelInfoDefault?: ModelInfo | null
  userInputVariables?: Record<string, string>
  /** By this id, splits in sync know that their steps are the same. */
  loadId?: string
}

/** A queue with what its run has left so far. */
export interface KeptQueue {
  /**
   * The queue's own array without Vue's proxy, not a copy: a later change to one of its steps
   * shows up here as well.
   */
  steps: QueuedStep[]
  activeLoops: readonly ActiveLoop[]
  variables: Record<string, string>
  userInputVariables: Record<string, string>
  lastTexts: [user?: string, assistant?: string]
  lastReply?: LastReply
  onErrorDefault: ErrorHandling
  fallbackModelInfoDefault?: ModelInfo | null
  /**
   * This and the two fields below may be missing; `restore` then takes the run as not under way,
   * in round 0 of 1.
   */
  isUnderWay?: boolean
  currentRounds?: number
  roundsToRun?: number
}

/** The steps that a split does one after another. It alone decides what comes next. */
export function createTurnstileQueue(surroundings: Surroundings) {
  const queue = createQueueState(surroundings)
  const { steps, state, isPausing, waitingEntries, onErrorDefault, fallbackModelInfoDefault, variables } = queue
  const { loops, delay, isUnderWay, currentRounds, roundsToRun } = queue
  // The filter makes a new array, so `startRunning` can set these steps back to waiting while it
  // walks through them.
  const failedEntries = computed(() => steps.value.filter(({ status }) => status === 'completedWithErrors'))
  // A step that is still marked as running counts, too, even if the state is idle, so that no
  // second run starts beside it.
  const isResting = computed(() => state.value === 'idle' && !steps.value.some(({ status }) => status === 'running'))
  // Never true together with `canRerun`: with one step waiting or failed the queue can run, and
  // when all of its steps are completed or skipped it can only be rerun.
  const canRun = computed(() => isResting.value && waitingEntries.value.length + failedEntries.value.length > 0)
  const canRerun = computed(() => isResting.value && steps.value.length > 0 && !canRun.value)
  const canContinue = computed(() => state.value === 'paused' && waitingEntries.value.length > 0)

  function enqueue(entry: TurnstileEntry | Exclude<StepSegment, { type: 'm' }>, isLoaded: boolean, id: string = crypto.randomUUID()): void {
    // A parsed marker has `repeat` but no `isMeta`, so it gets the flag that tells it from a
    // message. An entry that has `isMeta`, even a false one, is taken as it is.
    const isMarker = 'repeat' in entry && !('isMeta' in entry)
    steps.value.push({
      id,
      status: 'waiting',
      entry: copyRecord((isMarker ? { isMeta: true, ...entry } : entry) as TurnstileEntry),
      runs: 0,
      attempts: 0,
      manuallySkipped: false,
      isLoaded,
    })
  }

  return {
    allQueuedEntries: steps,
    waitingEntries,
    /** Something comes behind the step that runs: another one, a repeat or a round. */
    isMoreToCome: computed(() =>
      waitingEntries.value.length > 0 || currentRounds.value + 1 < roundsToRun.value
      || steps.value.some(({ status, entry, runs }) => status === 'running' && runs + 1 < repeatsOf(entry)),
    ),
    isRunning: computed(() => state.value === 'running'),
    isStarting: queue.isStarting,
    isPausing,
    isDelaying: delay.isDelaying,
    delayRemaining: delay.delayRemaining,
    canRun,
    canRerun,
    canContinue,
    pendingCheckpoint: queue.checkpoint,
    question: queue.question,
    answerQuestion: (values: Record<string, string>): void => answerQuestion(queue, values),
    onErrorDefault,
    fallbackModelInfoDefault,
    defaultModel: queue.defaultModel,
    currentRounds,
    roundsToRun,
    variables,
    enqueueEntry: (entry: Parameters<typeof enqueue>[0]): void => enqueue(entry, false),
    /** Adds to what is queued; what the user has typed stays. */
    applyTurnstileSyncState({ entries, fallbackModelInfoDefault: fallback, userInputVariables = {}, loadId = crypto.randomUUID() }: TurnstileSyncState): void {
      // The index makes the ids unique within one load: with the load id `a`, three entries become
      // `a-0`, `a-1` and `a-2` in every split that applies the same state. Without a load id a
      // random one is made, and the splits would not match.
      nameQuestions(entries, steps.value).forEach((entry, index) => enqueue(entry, true, `${loadId}-${index}`))
      // A fallback that is already set stays; only null or undefined gives way.
      fallbackModelInfoDefault.value ??= fallback
      const before = variables.userInputVariables.value
      // Blank values are dropped from both sides, so that they can't hide a filled one below.
      // Typed `{a: 'x', b: ''}` and given `{a: 'y', b: 'z'}` end as `{a: 'x', b: 'z'}`, since what
      // was typed is spread last.
      const [given, typed] = [userInputVariables, before].map(values => Object.fromEntries(Object.entries(values).filter(([, value]) => value.trim())))
      // Fields that were left empty are kept, too: the next run asks for them again.
      variables.setUserInputVariables({ ...before, ...given, ...typed })
    },
    // Starts a first run, takes up one that has failed steps, or repeats a finished one. In any
    // other state the call does nothing.
    async startRunning(send: SendStep): Promise<void> {
      if (!canRun.value && !canRerun.value)
        return
      // Read before `beginPass` touches the queue, because `canRerun` is computed from the live
      // steps. If a run is under way and something waits or has failed, this is false and that run
      // goes on.
      const isNew = canRerun.value || !isUnderWay.value
      if (canRerun.value)
        beginPass(queue)
      if (isNew)
        beginNewRun(queue)
      // Failed steps run first: later steps build on their replies.
      failedEntries.value.forEach(step => Object.assign(step, { status: 'waiting', attempts: 0, hasFailed: true }))
      queue.isStarting.value = true
      await runQueue(queue, send)
    },
    // Goes on after a pause without touching the statuses, so failed steps stay failed here;
    // `startRunning` is what takes them up again.
    async continueRunning(send: SendStep): Promise<void> {
      if (canContinue.value)
        await runQueue(queue, send)
    },
    /** Pauses after the current step. */
    pause: (): void => void (isPausing.value = state.value === 'running'),
    stop: (): void => stopQueue(queue),
    skipDelay: delay.skipDelay,
    removeEntry(step: QueuedStep): void {
      // The step that runs is kept even if it is the one to remove, since the run is still at work
      // on it.
      steps.value = steps.value.filter(({ id, status }) => id !== step.id || status === 'running')
      stopAsking(queue)
    },
    skip(step: QueuedStep): void {
      // A step that runs or is completed keeps its status. A skipped failure loses its error and
      // no longer counts among the failed entries.
      if (step.status === 'waiting' || step.status === 'completedWithErrors')
        Object.assign(step, { status: 'skipped', manuallySkipped: true, error: undefined })
      stopAsking(queue)
    },
    unskip(step: QueuedStep): void {
      step.manuallySkipped = false
      // The step may have left the skipped status in the meantime; then just the mark goes, and
      // its progress is not reset.
      if (step.status === 'skipped')
        resetStep(step)
    },
    /** Changes whenever the answer of `keep` does. */
    changes: computed(
      () => [
        steps.value.map(({ status, files }) => `${status} ${files?.length}`).join(),
        onErrorDefault.value,
        fallbackModelInfoDefault.value,
        variables.userInputVariables.value,
        currentRounds.value,
        roundsToRun.value,
      ],
    ),
    /** Answers nothing once all steps are done. */
    keep: (): KeptQueue | undefined =>
      waitingEntries.value.length + failedEntries.value.length || !isResting.value
        ? {
            steps: toRaw(steps.value),
            activeLoops: loops.activeLoops.value,
            variables: variables.getAllVariables(),
            userInputVariables: variables.userInputVariables.value,
            lastTexts: [variables.getLastUserText(), variables.getLastAssistantText()],
            lastReply: queue.lastReply.value,
            onErrorDefault: onErrorDefault.value,
            fallbackModelInfoDefault: fallbackModelInfoDefault.value,
            isUnderWay: isUnderWay.value,
            currentRounds: currentRounds.value,
            roundsToRun: roundsToRun.value,
          }
        : undefined,
    /** A step that ran when the page closed begins again. */
    restore(kept: KeptQueue): void {
      // The mark `wasCutOff` tells such a step from one that has not begun. The kept record is not
      // changed, as the step is copied for this.
      steps.value = kept.steps.map(step => step.status === 'running' ? { ...step, status: 'waiting', wasCutOff: true } : step)
      // Pushed in the kept order, which keeps inner loops behind outer ones. They join whatever
      // loops are active already, so restore into a fresh or cleared queue.
      kept.activeLoops.forEach(loops.pushActiveLoop)
      variables.setUserInputVariables(kept.userInputVariables)
      Object.entries(kept.variables).forEach(([name, value]) => variables.setVariable(name, value))
      variables.trackLastMessages(...kept.lastTexts)
      queue.lastReply.value = kept.lastReply
      onErrorDefault.value = kept.onErrorDefault
      fallbackModelInfoDefault.value = kept.fallbackModelInfoDefault
      isUnderWay.value = kept.isUnderWay ?? false
      currentRounds.value = kept.currentRounds ?? 0
      roundsToRun.value = kept.roundsToRun ?? 1
    },
    clear(): void {
      // Comes first, so that the run is told to stop before its steps and variables are taken
      // away.
      stopQueue(queue)
      steps.value = []
      isUnderWay.value = false
      queue.lastReply.value = undefined
      fallbackModelInfoDefault.value = undefined
      variables.clearVariables()
      loops.clearAllLoops()
    },
    // The three ways out of a checkpoint share `leaveCheckpoint`. Skipping and jumping hand it a
    // callback that gets the step and decides from there what is passed over.
    resolveCheckpointContinue: (send: SendStep) => leaveCheckpoint(queue, send),
    resolveCheckpointSkip: (send: SendStep, count: number) => leaveCheckpoint(queue, send, step => skipNext(queue, step, count)),
    resolveCheckpointJump: (send: SendStep, label: string) => leaveCheckpoint(queue, send, step => jumpToLabel(queue, step, label)),
  }
}

export type TurnstileQueue = ReturnType<typeof createTurnstileQueue>
