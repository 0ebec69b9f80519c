import type { SplitPersona } from '#ui/chat/send/personas/personaAnswers.ts'
import type { TurnstileStep } from '#ui/chat/send/turnstileSteps.ts'
import type { TurnstileLifecycle } from '#ui/chat/split/splitServices.ts'
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import type { TurnstileEntry } from '#ui/data/schema/turnstileEntries.ts'
import type { PromptVariable } from '../../steps/promptVariables.ts'
import { computed, ref, shallowRef } from 'vue'
import { useTurnstileDelay } from '../../steps/delay.ts'
import { useTurnstileLoopStack } from '../../steps/loops.ts'
import { useTurnstileOutputCapture } from '../../steps/outputCapture.ts'
import { useTurnstileVariables } from '../../steps/runVariables.ts'

export interface QueuedStep {
  id: string
  status: 'waiting' | 'running' | 'skipped' | 'completedWithSuccess' | 'completedWithErrors'
  entry: TurnstileEntry
  /** How often the step was done in this pass. */
  runs: number
  /** How often the step was tried again after a failure. */
  attempts: number
  /** The user has skipped it, so it stays skipped in the next pass. */
  manuallySkipped: boolean
  /** The step belongs to a turnstile, whose prompts are written to be filled in. */
  isLoaded?: boolean
  /** What was attached in the composer for this run. The step's own files are in its entry. */
  files?: AttachmentReference[]
  /** A studio or a preset gave the step to a new conversation. */
  isGiven?: boolean
  /** The user was asked in this run for the values that the prompt lacks. */
  isAsked?: boolean
  error?: string
  /** The step was stopped before its reply began, or the page was left: the chat may already show its prompt. */
  wasCutOff?: boolean
  /** The step was answered, but its output was not captured: the pattern is too slow. */
  isUnread?: boolean
  /** The step has failed, and the user runs it again. */
  hasFailed?: boolean
}

export type ErrorHandling = 'stop' | 'retryOnce' | 'fallbackModel'

/** Does one step in a conversation and answers the text that it left; throws when it failed. */
export type SendStep = (step: TurnstileStep, lifecycle: TurnstileLifecycle) => Promise<string | undefined>

/** What a queue needs of its split. */
export interface Surroundings {
  /** Keeps the state of the split until the function that it answers is called: a step that still runs may end while another conversation shows. */
  keepSplit: () => () => void
  /** Resolves when the conversation can take a step. */
  untilFree: () => Promise<unknown>
  findPersona: (id: string) => Promise<SplitPersona | undefined>
  /** Why a model cannot be asked, in words for the user. */
  findObstacle: (model: ModelInfo) => string | undefined
  /** The message to which the last reply answers. */
  findAnswered: () => string | undefined
  /** The present reply to a message: the user may have corrected it. */
  readReplyTo: (messageId: string) => string | undefined
  /** Takes the composer's attachments, once all are read. A run that has ended meanwhile gets none. */
  takeFiles: (isCurrent: () => boolean) => Promise<AttachmentReference[]>
}

export interface LastReply { entry: TurnstileEntry, text: string, answered?: string }

export function resetStep(step: QueuedStep): void {
  if (!step.manuallySkipped)
    Object.assign(step, { status: 'waiting', runs: 0, attempts: 0, error: undefined, wasCutOff: undefined, isUnread: undefined, hasFailed: undefined })
}

/** A queue and how far its run is, as all that take part in it know it. */
export function createQueueState(surroundings: Surroundings) {
  const steps = ref<QueuedStep[]>([])
  const state = ref<'idle' | 'running' | 'paused' | 'checkpoint'>('idle')
  const isPausing = ref(false)
  const lastReply = shallowRef<LastReply>()
  const waitingEntries = computed(() => steps.value.filter(({ status }) => status === 'waiting'))
  const variables = useTurnstileVariables()
  const loops = useTurnstileLoopStack()
  const fillIn = (text: string) => variables.substituteVariables(text, loops.activeLoops.value)
  const { captureOutput } = useTurnstileOutputCapture(variables.setVariable, fillIn)
  let runNumber = 0

  return {
    ...surroundings,
    steps,
    state,
    /** The run pauses after the current step. */
    isPausing,
    waitingEntries,
    waitingAfter: (step: QueuedStep) => steps.value.slice(steps.value.indexOf(step) + 1).filter(({ status }) => status === 'waiting'),
    /** The checkpoint that waits for the user's answer. */
    checkpoint: ref<QueuedStep>(),
    /** What the user is asked for before the next step. */
    question: shallowRef<PromptVariable[]>([]),
    /** The step that was done last, with its reply. */
    lastReply,
    readLastReply: () => lastReply.value?.answered === undefined ? undefined : surroundings.readReplyTo(lastReply.value.answered),
    /** The checkpoints that were answered in this pass. */
    answered: new Set<QueuedStep['id']>(),
    onErrorDefault: ref<ErrorHandling>('stop'),
    fallbackModelInfoDefault: shallowRef<ModelInfo | null>(),
    /** What the split had chosen when the user pressed Run or Continue. */
    defaultModel: shallowRef<ModelInfo | null>(),
    /** A run has begun and not reached its end, even if it is stopped now. */
    isUnderWay: ref(false),
    /** The user has pressed Run, and no prompt was sent since. */
    isStarting: ref(false),
    currentRounds: ref(0),
    roundsToRun: ref(1),
    variables,
    loops,
    fillIn,
    captureOutput,
    delay: useTurnstileDelay(),

    /** Answers a function that tells whether this run is still the current one. An earlier run does nothing more. */
    beginRun(): () => boolean {
      const own = ++runNumber
      state.value = 'running'
      isPausing.value = false
      return () => own === runNumber
    },
    halt(next: 'idle' | 'paused'): void {
      runNumber++
      isPausing.value = false
      state.value = next === 'paused' && waitingEntries.value.length ? 'paused' : 'idle'
    },
  }
}

export type QueueState = ReturnType<typeof createQueueState>
