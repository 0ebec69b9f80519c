import type { SplitPersona } from '#ui/chat/send/personaAnswers.ts'
import type { TurnstileStep } from '#ui/chat/send/turnstileSteps.ts'
import type { TurnstileLifecycle } from '#ui/chat/split/splitServices.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { TurnstileBranch, TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { ActiveLoop } from '../../steps/loops.ts'
import type { StepSegment } from '../../steps/stepMarkers.ts'
import { computed, ref, shallowRef, toRaw } from 'vue'
import { t } from '#ui/core/i18n/i18n.ts'
import { runJob } from '#ui/core/jobs.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logInfo, logWarn } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/toast.ts'
import { matchTextCondition } from '../../steps/conditions.ts'
import { useTurnstileDelay } from '../../steps/delay.ts'
import { useTurnstileLoopStack } from '../../steps/loops.ts'
import { useTurnstileOutputCapture } from '../../steps/outputCapture.ts'
import { parsePromptVariable } from '../../steps/promptVariables.ts'
import { useTurnstileVariables } from '../../steps/runVariables.ts'

export interface QueuedStep {
  id: string
  status: 'waiting' | 'running' | 'skipped' | 'completedWithSuccess' | 'completedWithErrors'
  entry: TurnstileEntry
  /** How often it was done in this pass. */
  runs: number
  /** How often it was tried again after a failure. */
  attempts: number
  /** The user has skipped it, so it stays skipped in the next pass. */
  manuallySkipped: boolean
  error?: string
}

/** How steps travel to other splits, and come from presets and studios. */
export interface TurnstileSyncState {
  entries: TurnstileEntry[]
  fallbackModelInfoDefault?: ModelInfo | null
  userInputVariables?: Record<string, string>
}

/** A queue with what its run has left so far. */
export interface KeptQueue {
  steps: QueuedStep[]
  activeLoops: readonly ActiveLoop[]
  variables: Record<string, string>
  userInputVariables: Record<string, string>
  lastTexts: [user?: string, assistant?: string]
  onErrorDefault: ErrorHandling
  fallbackModelInfoDefault?: ModelInfo | null
}

/** Does one step in a conversation and answers the text that it left; throws when it failed. */
export type SendStep = (step: TurnstileStep, lifecycle: TurnstileLifecycle) => Promise<string | undefined>
export type ErrorHandling = 'stop' | 'retryOnce' | 'fallbackModel'

interface Surroundings {
  /** Resolves when the conversation can take a step. */
  untilFree: () => Promise<unknown>
  findPersona: (id: string) => Promise<SplitPersona | undefined>
  /** Why a model cannot be asked, in words for the user. */
  findObstacle: (model: ModelInfo | null | undefined) => string | undefined
}

const DEFAULT_ITERATIONS = 3

/** Why a step cannot begin. What goes wrong later is told by the split. */
class ObstacleError extends Error {}

const isLoopMark = ({ entry }: QueuedStep, type: 'loopStart' | 'loopEnd', loopId: string): boolean => Boolean(entry.isMeta && entry.type === type && entry.loopId === loopId)

function resetStep(step: QueuedStep): void {
  if (!step.manuallySkipped)
    Object.assign(step, { status: 'waiting', runs: 0, attempts: 0, error: undefined })
}

/** The steps that a split does one after another. It alone decides what comes next. */
export function createTurnstileQueue({ untilFree, findPersona, findObstacle }: Surroundings) {
  const steps = ref<QueuedStep[]>([])
  const state = ref<'idle' | 'running' | 'paused' | 'checkpoint'>('idle')
  /** The step that runs is the last one for now. */
  const isPausing = ref(false)
  const checkpoint = ref<QueuedStep>()
  const onErrorDefault = ref<ErrorHandling>('stop')
  const fallbackModelInfoDefault = shallowRef<ModelInfo | null>()
  /** What the split had chosen when the user pressed Run or Continue. */
  const defaultModel = shallowRef<ModelInfo | null>()
  const currentRounds = ref(0)
  const roundsToRun = ref(1)
  const variables = useTurnstileVariables()
  const loops = useTurnstileLoopStack()
  const { delayRemaining, isDelaying, executeDelay, skipDelay } = useTurnstileDelay()
  const fillIn = (text: string) => variables.substituteVariables(text, loops.activeLoops.value)
  const { captureOutput } = useTurnstileOutputCapture(variables.setVariable, fillIn)

  const waitingEntries = computed(() => steps.value.filter(({ status }) => status === 'waiting'))
  const failedEntries = computed(() => steps.value.filter(({ status }) => status === 'completedWithErrors'))
  const isResting = computed(() => state.value === 'idle' && !steps.value.some(({ status }) => status === 'running'))
  /** A loop of an earlier run does nothing more. */
  let runNumber = 0
  /** The checkpoints that were answered in this pass. */
  const answered = new Set<QueuedStep['id']>()

  function halt(next: 'idle' | 'paused'): void {
    runNumber++
    isPausing.value = false
    state.value = next === 'paused' && waitingEntries.value.length ? 'paused' : 'idle'
  }

  /** The steps between two places are left out, as far as they still wait. */
  function skipSteps(doomed: QueuedStep[]): void {
    doomed.forEach(step => (step.status = 'skipped'))
    logInfo(`Skipped ${doomed.length} entries`)
  }
  const waitingAfter = (step?: QueuedStep) => steps.value.slice(step ? steps.value.indexOf(step) + 1 : 0).filter(({ status }) => status === 'waiting')

  /** Leads forward only. */
  function jump(from: QueuedStep, label?: string): void {
    const start = steps.value.indexOf(from) + 1
    const target = label ? steps.value.findIndex(({ entry }, index) => index >= start && entry.label === label) : -1
    if (target < 0)
      logWarn(label ? `Label '${label}' not found in queue` : 'No gotoLabel specified for gotoLabel action')
    else
      skipSteps(steps.value.slice(start, target).filter(({ status }) => status === 'waiting'))
  }

  function takeBranch(step: QueuedStep, branch: TurnstileBranch | undefined, { skipCount = 1, gotoLabel }: { skipCount?: number, gotoLabel?: string }): void {
    if (branch === 'skipNext')
      skipSteps(waitingAfter(step).slice(0, skipCount))
    if (branch === 'gotoLabel')
      jump(step, gotoLabel)
    if (branch === 'pause')
      isPausing.value = true
    if (branch === 'stop')
      halt('idle')
  }

  /** A jump, a removed step or a new pass may have led out of a loop. The same turnstile can stand in the queue twice. */
  function forgetLeftLoops(): void {
    for (const { loopId } of loops.activeLoops.value) {
      const isInside = steps.value.some((step, index) => step.status === 'waiting' && isLoopMark(step, 'loopEnd', loopId)
        && (steps.value.slice(0, index).findLast(before => isLoopMark(before, 'loopStart', loopId))?.status ?? 'waiting') !== 'waiting')
      if (!isInside)
        loops.popActiveLoop(loopId)
    }
  }

  /** Answers whether the loop goes round once more. */
  function repeatLoop(end: QueuedStep, loopId: string): boolean {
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

  function modelOf(entry: TurnstileEntry, isFallback: boolean): ModelInfo | null | undefined {
    const { partialModelInfo, fallbackModelInfo } = 'partialModelInfo' in entry || 'fallbackModelInfo' in entry ? entry : {}
    return (isFallback ? fallbackModelInfo : partialModelInfo) ?? fallbackModelInfoDefault.value ?? defaultModel.value
  }
  const errorHandlingOf = (entry: TurnstileEntry): ErrorHandling => ('onError' in entry && entry.onError) || onErrorDefault.value

  async function requestOf({ entry, attempts }: QueuedStep): Promise<TurnstileStep> {
    if (entry.isMeta)
      return { isMeta: true, type: entry.type }
    const prompt = fillIn(entry.prompt ?? '')
    if (entry.personaId === undefined) {
      const model = modelOf(entry, attempts > 0 && errorHandlingOf(entry) === 'fallbackModel')
      const obstacle = 'sendAsRole' in entry && entry.sendAsRole ? undefined : findObstacle(model)
      if (obstacle)
        throw new ObstacleError(obstacle)
      return { snapshotArgs: { ...copyRecord(entry), prompt, partialModelInfo: model } }
    }
    const persona = await findPersona(entry.personaId)
    if (!persona)
      throw new ObstacleError(t('turnstile.personaGone'))
    return { persona, prompt }
  }

  /** Answers whether it was done as often as it should be. */
  async function sendStep(step: QueuedStep, send: SendStep, isCurrent: () => boolean): Promise<boolean> {
    const { entry } = step
    const repeat = 'repeat' in entry ? entry.repeat ?? 1 : 1
    while (step.runs < repeat) {
      const request = await requestOf(step)
      // Last, so that nobody else takes the conversation in between.
      await untilFree()
      if (!isCurrent())
        return false
      let isStopped = false
      const output = await send(request, { onStopped: () => (isStopped = true) })
      // Without an output, the user has stopped it before it began.
      if (output !== undefined || !isStopped)
        step.runs++
      // The queue may have been emptied meanwhile.
      if (steps.value.includes(step)) {
        variables.trackLastMessages(request.snapshotArgs?.sendAsRole ? undefined : request.snapshotArgs?.prompt ?? request.prompt, output)
        captureOutput(entry, output ?? '')
      }
      if (isStopped && isCurrent())
        isPausing.value = true
      if (isStopped)
        break
    }
    return step.runs >= repeat
  }

  /** Answers whether the step is over. */
  async function perform(step: QueuedStep, send: SendStep, isCurrent: () => boolean): Promise<boolean> {
    const { entry } = step
    if (!entry.isMeta)
      return sendStep(step, send, isCurrent)
    switch (entry.type) {
      case 'if':
        takeBranch(step, matchTextCondition(entry.condition, variables) ? entry.onPass : entry.onFail, entry)
        return true
      case 'loopStart':
        if (!waitingAfter(step).some(later => isLoopMark(later, 'loopEnd', entry.loopId)))
          throw new ObstacleError(t('turnstile.loopWithoutEnd', { loop: entry.loopId }))
        if (!loops.findActiveLoop(entry.loopId))
          loops.pushActiveLoop({ loopId: entry.loopId, currentIteration: 1, maxIterations: entry.maxIterations ?? DEFAULT_ITERATIONS, exitCondition: entry.exitCondition })
        return true
      case 'loopEnd': {
        const isRepeated = repeatLoop(step, entry.loopId)
        // A loop around nothing must leave the page time for Stop.
        if (isRepeated)
          await new Promise(resolve => setTimeout(resolve))
        return !isRepeated
      }
      case 'checkpoint':
        // In a loop it asks anew; until now, the steps before it could use the last answer.
        if (answered.delete(step.id))
          entry.promptForVariables?.forEach(text => variables.forgetVariable(parsePromptVariable(text)?.name))
        checkpoint.value = step
        state.value = 'checkpoint'
        return false
      default:
        return sendStep(step, send, isCurrent)
    }
  }

  /** Tries again as the step or the queue wants it. Answers whether the run may go on. */
  async function attempt(step: QueuedStep, send: SendStep, isCurrent: () => boolean): Promise<boolean> {
    step.status = 'running'
    step.error = undefined
    try {
      const isOver = await perform(step, send, isCurrent)
      if (checkpoint.value !== step)
        step.status = isOver ? 'completedWithSuccess' : 'waiting'
      return isOver
    }
    catch (error) {
      logWarn('A step of a turnstile failed', error)
      if (isCurrent() && step.attempts === 0 && errorHandlingOf(step.entry) !== 'stop') {
        step.attempts = 1
        return attempt(step, send, isCurrent)
      }
      step.status = 'completedWithErrors'
      step.error = error instanceof Error ? String(error.cause ?? error.message) : String(error)
      if (error instanceof ObstacleError)
        useAppToast().add({ severity: 'error', summary: t('turnstile.stopped'), detail: step.error, life: 5000 })
      if (isCurrent())
        halt('idle')
      return false
    }
  }

  function beginPass(): void {
    steps.value.forEach(resetStep)
    answered.clear()
    const typed = variables.userInputVariables.value
    variables.clearVariables()
    variables.setUserInputVariables(typed)
  }

  /** Whether the user has to be asked before the step. */
  function lacksValues({ entry }: QueuedStep): boolean {
    variables.missingRequiredVariables.value = entry.isMeta ? [] : variables.getMissingRequiredVariablesForEntry(entry)
    return variables.missingRequiredVariables.value.length > 0
  }

  /** The step that wanted to know may be gone; the next run asks again for what it needs. */
  const stopAsking = (): void => void (variables.missingRequiredVariables.value = [])

  /** What a step wants before the next one begins. */
  async function rest({ delayInSeconds, pauseAfter }: TurnstileEntry, isCurrent: () => boolean): Promise<void> {
    if (isCurrent() && delayInSeconds)
      await executeDelay(delayInSeconds)
    if (isCurrent() && pauseAfter)
      isPausing.value = true
  }

  /** With a step, the run goes on behind it: a checkpoint that was left. */
  async function runSteps(send: SendStep, left?: QueuedStep): Promise<void> {
    const own = ++runNumber
    const isCurrent = () => own === runNumber
    state.value = 'running'
    isPausing.value = false
    if (left)
      await rest(left.entry, isCurrent)
    while (isCurrent()) {
      const step = waitingEntries.value[0]
      if (!step) {
        currentRounds.value++
        if (currentRounds.value >= roundsToRun.value)
          return halt('idle')
        beginPass()
        continue
      }
      forgetLeftLoops()
      if (isPausing.value || lacksValues(step))
        return halt('paused')
      const isOver = await attempt(step, send, isCurrent)
      if (checkpoint.value)
        return
      if (isOver)
        await rest(step.entry, isCurrent)
    }
  }

  /** Also between two steps, when no reply is on its way, the page must not go without a word. */
  const run = (send: SendStep, left?: QueuedStep): Promise<void> => runJob({ name: t('turnstile.title'), isQuiet: true }, ({ signal }) => {
    signal.addEventListener('abort', stop)
    return runSteps(send, left)
  })

  /** A reply that is on its way comes to its end, and nothing follows it. */
  function stop(): void {
    skipDelay()
    if (checkpoint.value)
      checkpoint.value.status = 'waiting'
    checkpoint.value = undefined
    stopAsking()
    halt('idle')
  }

  async function leaveCheckpoint(send: SendStep, leave?: (step: QueuedStep) => void): Promise<void> {
    const step = checkpoint.value
    if (!step)
      return logWarn('No pending checkpoint to resolve')
    step.status = 'completedWithSuccess'
    checkpoint.value = undefined
    answered.add(step.id)
    leave?.(step)
    await run(send, step)
  }

  const canRun = computed(() => isResting.value && waitingEntries.value.length + failedEntries.value.length > 0)
  const canRerun = computed(() => isResting.value && steps.value.length > 0 && !canRun.value)
  const canContinue = computed(() => state.value === 'paused' && waitingEntries.value.length > 0)

  function enqueueEntry(entry: TurnstileEntry | Exclude<StepSegment, { type: 'm' }>): void {
    const isMarker = 'repeat' in entry && !('isMeta' in entry)
    steps.value.push({ id: crypto.randomUUID(), status: 'waiting', entry: copyRecord((isMarker ? { isMeta: true, ...entry } : entry) as TurnstileEntry), runs: 0, attempts: 0, manuallySkipped: false })
  }

  return {
    allQueuedEntries: steps,
    waitingEntries,
    isRunning: computed(() => state.value === 'running'),
    isPausing,
    isDelaying,
    delayRemaining,
    canRun,
    canRerun,
    canContinue,
    pendingCheckpoint: checkpoint,
    missingRequiredVariables: variables.missingRequiredVariables,
    onErrorDefault,
    fallbackModelInfoDefault,
    defaultModel,
    currentRounds,
    roundsToRun,
    variables,
    enqueueEntry,
    /** Adds to what is queued; what the user has typed stays. */
    applyTurnstileSyncState({ entries, fallbackModelInfoDefault: fallback, userInputVariables = {} }: TurnstileSyncState): void {
      entries.forEach(enqueueEntry)
      fallbackModelInfoDefault.value ??= fallback
      const typed = Object.entries(variables.userInputVariables.value).filter(([, value]) => value.trim())
      const given = Object.entries(userInputVariables).filter(([, value]) => value.trim())
      variables.setUserInputVariables({ ...Object.fromEntries(given), ...Object.fromEntries(typed) })
    },
    async startRunning(send: SendStep): Promise<void> {
      if (!canRun.value && !canRerun.value)
        return
      currentRounds.value = 0
      if (canRerun.value)
        beginPass()
      // What failed comes first: the steps behind it build on it.
      failedEntries.value.forEach(step => Object.assign(step, { status: 'waiting', attempts: 0 }))
      await run(send)
    },
    async continueRunning(send: SendStep): Promise<void> {
      if (canContinue.value)
        await run(send)
    },
    /** The step that runs comes to its end first. */
    pause: (): void => void (isPausing.value = state.value === 'running'),
    stop,
    skipDelay,
    removeEntry(step: QueuedStep): void {
      steps.value = steps.value.filter(({ id, status }) => id !== step.id || status === 'running')
      stopAsking()
    },
    skip(step: QueuedStep): void {
      if (step.status === 'waiting' || step.status === 'completedWithErrors')
        Object.assign(step, { status: 'skipped', manuallySkipped: true, error: undefined })
      stopAsking()
    },
    unskip(step: QueuedStep): void {
      step.manuallySkipped = false
      if (step.status === 'skipped')
        resetStep(step)
    },
    /** Says that `keep` would answer something else. */
    changes: computed(() => [steps.value.map(({ status }) => status).join(), onErrorDefault.value, fallbackModelInfoDefault.value, variables.userInputVariables.value]),
    /** Nothing once all is done. */
    keep: (): KeptQueue | undefined => waitingEntries.value.length + failedEntries.value.length || !isResting.value
      ? {
          steps: toRaw(steps.value),
          activeLoops: loops.activeLoops.value,
          variables: variables.getAllVariables(),
          userInputVariables: variables.userInputVariables.value,
          lastTexts: [variables.getLastUserText(), variables.getLastAssistantText()],
          onErrorDefault: onErrorDefault.value,
          fallbackModelInfoDefault: fallbackModelInfoDefault.value,
        }
      : undefined,
    /** What ran when the page went begins again. */
    restore(kept: KeptQueue): void {
      steps.value = kept.steps.map(step => step.status === 'running' ? { ...step, status: 'waiting' } : step)
      kept.activeLoops.forEach(loops.pushActiveLoop)
      variables.setUserInputVariables(kept.userInputVariables)
      Object.entries(kept.variables).forEach(([name, value]) => variables.setVariable(name, value))
      variables.trackLastMessages(...kept.lastTexts)
      onErrorDefault.value = kept.onErrorDefault
      fallbackModelInfoDefault.value = kept.fallbackModelInfoDefault
    },
    clear(): void {
      stop()
      steps.value = []
      fallbackModelInfoDefault.value = undefined
      variables.clearVariables()
      loops.clearAllLoops()
    },
    resolveCheckpointContinue: (send: SendStep) => leaveCheckpoint(send),
    resolveCheckpointSkip: (send: SendStep, count: number) => leaveCheckpoint(send, step => skipSteps(waitingAfter(step).slice(0, count))),
    resolveCheckpointJump: (send: SendStep, label: string) => leaveCheckpoint(send, step => jump(step, label)),
  }
}

export type TurnstileQueue = ReturnType<typeof createTurnstileQueue>
