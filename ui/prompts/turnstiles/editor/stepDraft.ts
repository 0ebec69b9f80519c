/*
 * Turns a stored turnstile entry into a flat draft that forms can edit, and turns the draft back
 * into an entry. `openStep` lays the stored values over `emptyStep`, works out the fields that are
 * stored in another shape, and keeps the entry itself. `storeStep` starts from that kept entry, so
 * fields unknown to the forms survive, and then overwrites what the step's kind owns. A field that
 * has to go must therefore be set to undefined there, because merely omitting it would bring the
 * old value back. Before storing, `isStepComplete` looks at the step alone, while `findFault` also
 * needs the steps after it.
 */
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { TurnstileBranch, TurnstileCondition, TurnstileEntry, TurnstileMessageEntry, TurnstileOutputTransformer } from '#ui/data/schema/turnstileEntries.ts'
import type { StepKind } from '../../steps/stepKinds.ts'
import { copyRecord } from '#ui/core/json.ts'
import { plainLabel } from '../../steps/labels.ts'
import { isPattern } from '../../steps/patterns.ts'
import { kindOfStep } from '../../steps/stepKinds.ts'

/**
 * With every field required, an empty `variable` stands for none.
 */
type ConditionDraft = Required<TurnstileCondition>

/** What a prompt takes along. The composer's pickers choose it. */
export type StepContext = Required<
  {
    /**
     * Only undefined is taken out of the type. Null stays and means that nothing is chosen.
     */
    [K in 'partialSelectableAttachments' | 'partialAttachmentsStudioDynamicSelection' | 'partialRTDInfo' | 'partialToolsetsInfo' | 'partialLiveContextsInfo']:
    Exclude<TurnstileMessageEntry[K], undefined>
  }
>

/** A step while it is edited: every field has a value, and what is switched off keeps its own. */
export interface StepDraft extends StepContext {
  /**
   * The entry's own id, or the one given to `openStep`. Storing writes it into the entry, so a
   * step without an id has one afterwards.
   */
  id: string
  /**
   * Worked out from the entry on opening and not written back. It decides which fields `storeStep`
   * keeps.
   */
  kind: StepKind
  /** The step as stored, with fields that no form shows. */
  entry: TurnstileEntry

  delayInSeconds: number
  pauseAfter: boolean
  note: string
  label: string

  prompt: string
  personaId: string
  partialModelInfo: ModelInfo | null
  saveOutputAs: string
  /**
   * 'none' stands for an entry without `outputTransformer`. Type and pattern are stored as one
   * object and lie side by side here.
   */
  transformerType: 'none' | TurnstileOutputTransformer['type']
  transformerPattern: string
  /**
   * 'default' exists only in the draft and is stored as no `onError` at all.
   */
  onError: 'default' | NonNullable<TurnstileMessageEntry['onError']>
  fallbackModelInfo: ModelInfo | null
  isSentAsAssistant: boolean

  repeat: number
  condition: ConditionDraft
  onPass: TurnstileBranch
  onFail: TurnstileBranch
  /**
   * Both branches share this count, and likewise `gotoLabel`: two branches that skip go equally
   * far.
   */
  skipCount: number
  gotoLabel: string
  loopId: string
  maxIterations: number
  /**
   * Kept apart from the condition, so that switching the exit off does not lose what was typed.
   */
  hasExitCondition: boolean
  exitCondition: ConditionDraft
  checkpointMessage: string
  autoContinueSeconds: number
  promptForVariables: string[]
}

const emptyCondition: ConditionDraft = { target: 'assistant', variable: '', kind: 'contains', pattern: '', caseSensitive: false }

/** What a step begins with, and what an emptied number goes back to. */
export const emptyStep: Omit<StepDraft, 'id' | 'kind' | 'entry'> = {
  delayInSeconds: 0,
  pauseAfter: false,
  note: '',
  label: '',
  prompt: '',
  personaId: '',
  partialModelInfo: null,
  partialSelectableAttachments: null,
  partialAttachmentsStudioDynamicSelection: null,
  partialRTDInfo: null,
  partialToolsetsInfo: null,
  partialLiveContextsInfo: null,
  saveOutputAs: '',
  transformerType: 'none',
  transformerPattern: '',
  onError: 'default',
  fallbackModelInfo: null,
  isSentAsAssistant: false,
  repeat: 1,
  condition: emptyCondition,
  onPass: 'continue',
  onFail: 'continue',
  skipCount: 1,
  gotoLabel: '',
  loopId: '',
  maxIterations: 3,
  hasExitCondition: false,
  exitCondition: emptyCondition,
  checkpointMessage: '',
  autoContinueSeconds: 0,
  promptForVariables: [],
}

/** Copies the stored values of the fields that `empty` has; fields without one stay empty. */
function fill<T extends object>(empty: T, stored: object | null | undefined): T {
  // Null counts as not stored, so the default remains. For example, `{ repeat: 4, note: null,
  // isMeta: true }` over `emptyStep` gives a repeat of 4 and an empty note, and `isMeta` is passed
  // over because no draft field has that name.
  const known = Object.entries(stored ?? {}).filter(([name, value]) => name in empty && value !== undefined && value !== null)
  // The copy keeps edits of the draft away from the stored entry and from the shared defaults.
  return copyRecord({ ...empty, ...Object.fromEntries(known) })
}

function openCondition(condition: TurnstileCondition | undefined): ConditionDraft {
  const opened = fill(emptyCondition, condition)
  // A name left over from another target is cleared, so the form does not show it again when the
  // target becomes 'variable'.
  return opened.target === 'variable' ? opened : { ...opened, variable: '' }
}

/**
 * The fields after the spread have to come last: `fill` copies a stored `condition` as it is,
 * perhaps without all its fields, and `openCondition` then replaces it with a full one.
 */
export function openStep(entry: TurnstileEntry, id: string): StepDraft {
  // These fields exist on some kinds of entry only. The cast lets them be read from any entry, as
  // undefined where they are missing.
  const { condition, exitCondition, outputTransformer, sendAsRole } = entry as Partial<
    { condition: TurnstileCondition, exitCondition: TurnstileCondition } & TurnstileMessageEntry
  >
  return {
    ...fill(emptyStep, entry),
    id: entry.id ?? id,
    kind: kindOfStep(entry),
    entry,
    condition: openCondition(condition),
    hasExitCondition: Boolean(exitCondition),
    exitCondition: openCondition(exitCondition),
    transformerType: outputTransformer?.type ?? 'none',
    transformerPattern: outputTransformer?.pattern ?? '',
    isSentAsAssistant: sendAsRole === 'assistant',
  }
}

/**
 * ' a ' becomes 'a', and a text of blanks becomes undefined, which removes the field on storing.
 */
const textOf = (text: string): string | undefined => text.trim() || undefined
const aboveZero = (count: number): number | undefined => count > 0 ? count : undefined

/**
 * The pattern is stored as typed, so ' x' keeps its blank. Only the variable's name is trimmed,
 * and it is dropped unless the target is 'variable'.
 */
function storeCondition({ variable, ...condition }: ConditionDraft): TurnstileCondition {
  return {
    ...condition,
    variable: condition.target === 'variable' ? textOf(variable) : undefined,
  }
}

/** The fields that each kind of step keeps. What is undefined is left out. */
const fieldsOf: Record<StepKind, (step: StepDraft) => object> = {
  // The prompt stays as typed. A web search that is switched off is stored as null, even if the
  // draft still holds its settings. A transformer needs both a type and a pattern that is not
  // blank, and the fallback model is stored only while `onError` is 'fallbackModel'.
  message: step => ({
    prompt: step.prompt,
    partialModelInfo: step.partialModelInfo ?? undefined,
    partialSelectableAttachments: step.partialSelectableAttachments,
    partialAttachmentsStudioDynamicSelection: step.partialAttachmentsStudioDynamicSelection ?? undefined,
    partialRTDInfo: step.partialRTDInfo?.isEnabled ? step.partialRTDInfo : null,
    partialToolsetsInfo: step.partialToolsetsInfo,
    partialLiveContextsInfo: step.partialLiveContextsInfo,
    saveOutputAs: textOf(step.saveOutputAs),
    outputTransformer: step.transformerType !== 'none' && textOf(step.transformerPattern)
      ? { type: step.transformerType, pattern: step.transformerPattern.trim() }
      : undefined,
    onError: step.onError === 'default' ? undefined : step.onError,
    fallbackModelInfo: step.onError === 'fallbackModel' ? step.fallbackModelInfo ?? undefined : undefined,
    sendAsRole: step.isSentAsAssistant ? 'assistant' : undefined,
  }),
  persona: ({ personaId, prompt }) => ({ personaId, prompt }),
  c: ({ repeat }) => ({ repeat }),
  r: ({ repeat }) => ({ repeat }),
  cs: ({ repeat }) => ({ repeat }),
  css: ({ repeat }) => ({ repeat }),
  // `repeat` is undefined to clear one that the entry may carry. With `onPass` 'skipNext',
  // `onFail` 'continue' and a count of 2, the 2 is stored and a leftover label is dropped.
  if: ({ condition, onPass, onFail, skipCount, gotoLabel }) => ({
    repeat: undefined,
    condition: storeCondition(condition),
    onPass,
    onFail,
    skipCount: [onPass, onFail].includes('skipNext') ? skipCount : undefined,
    gotoLabel: [onPass, onFail].includes('gotoLabel') ? textOf(gotoLabel) : undefined,
  }),
  // An exit condition that is switched on but has a blank pattern is left out, which is why
  // `isStepComplete` lets it pass.
  loopStart: ({ loopId, maxIterations, hasExitCondition, exitCondition }) => ({
    repeat: undefined,
    loopId: textOf(loopId),
    maxIterations,
    exitCondition: hasExitCondition && textOf(exitCondition.pattern) ? storeCondition(exitCondition) : undefined,
  }),
  loopEnd: ({ loopId }) => ({ repeat: undefined, loopId: textOf(loopId) }),
  // Zero seconds and an empty list are not stored. Opening the step again gives the same 0 and []
  // from `emptyStep`.
  checkpoint: ({ checkpointMessage, autoContinueSeconds, promptForVariables }) => ({
    repeat: undefined,
    checkpointMessage: textOf(checkpointMessage),
    autoContinueSeconds: aboveZero(autoContinueSeconds),
    promptForVariables: promptForVariables.length ? promptForVariables : undefined,
  }),
}

/** The step as a turnstile keeps it. */
export function storeStep(step: StepDraft): TurnstileEntry {
  // Later keys win, also when they are undefined: an entry with the note 'old' and a draft with
  // the note ' ' gives an entry without a note.
  return copyRecord({
    ...step.entry,
    id: step.id,
    ...fieldsOf[step.kind](step),
    delayInSeconds: aboveZero(step.delayInSeconds),
    pauseAfter: step.pauseAfter || undefined,
    note: textOf(step.note),
    label: textOf(step.label),
  } as TurnstileEntry)
}

const namesItsVariable = ({ target, variable }: ConditionDraft): boolean => target !== 'variable' || variable.trim() !== ''

/** Whether it can be saved. */
export function isStepComplete(step: StepDraft): boolean {
  // The default case covers the kinds that store nothing but `repeat`, which must be at least 1.
  switch (step.kind) {
    case 'message': return step.prompt.trim() !== ''
    case 'persona': return step.personaId !== ''
    case 'checkpoint': return true
    case 'if': return step.condition.pattern.trim() !== '' && namesItsVariable(step.condition)
    // The variable's name is asked for only if the exit condition will really be stored, so it
    // must be switched on and have a pattern.
    case 'loopStart': return step.loopId.trim() !== '' && (!step.hasExitCondition || !step.exitCondition.pattern.trim() || namesItsVariable(step.exitCondition))
    case 'loopEnd': return step.loopId.trim() !== ''
    default: return step.repeat >= 1
  }
}

/**
 * For other kinds of condition the pattern is not read as a regular expression, so '(fine' is no
 * fault there.
 */
const isBroken = ({ kind, pattern }: ConditionDraft): boolean => kind === 'regex' && !isPattern(pattern)

/** A mistake that a run would silently skip, or stop at. */
export function findFault(
  step: StepDraft,
  later: readonly Pick<StepDraft, 'label' | 'kind' | 'loopId'>[],
): 'invalidPattern' | 'unknownLabel' | 'loopWithoutEnd' | undefined {
  // Each check looks only at what is in use: a broken exit pattern does not count while the exit
  // is switched off. Kinds without an entry here have no pattern to check.
  const isInvalid = {
    if: () => isBroken(step.condition),
    loopStart: () => step.hasExitCondition && isBroken(step.exitCondition),
    message: () => step.transformerType === 'regex' && !isPattern(step.transformerPattern),
  } as Partial<Record<StepKind, () => boolean>>
  // Only the first fault is returned, so a broken pattern hides a missing loop end or label until
  // it is mended.
  if (isInvalid[step.kind]?.())
    return 'invalidPattern'
  // An end that stands before the start does not count, since only later steps are searched. Both
  // names are trimmed, as they will be on storing.
  if (step.kind === 'loopStart' && !later.some(({ kind, loopId }) => kind === 'loopEnd' && loopId.trim() === step.loopId.trim()))
    return 'loopWithoutEnd'
  // Undefined means that no branch goes to a label. An empty text means that one does but names
  // none.
  const target = step.kind === 'if' && [step.onPass, step.onFail].includes('gotoLabel') ? plainLabel(step.gotoLabel) : undefined
  // `target &&` keeps an empty target from matching later steps that have no label, so it is
  // reported as unknown. A label that stands only on an earlier step, or on this one, is unknown
  // too.
  return target === undefined || later.some(({ label }) => target && plainLabel(label) === target) ? undefined : 'unknownLabel'
}

/** Whether something is set that the form shows only when asked. */
export function hasAdvancedSettings(step: StepDraft): boolean {
  const isSet = step.delayInSeconds > 0 || step.pauseAfter || [step.note, step.label].some(text => text.trim())
  // The last three count for messages only, because the other kinds do not store them.
  return isSet || (step.kind === 'message' && (step.saveOutputAs.trim() !== '' || step.onError !== 'default' || step.isSentAsAssistant))
}
