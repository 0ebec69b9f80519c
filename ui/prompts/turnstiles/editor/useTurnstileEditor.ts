/*
 * Holds an editable draft of one turnstile and decides when it is stored, replaced or thrown away.
 * The draft is compared with the stored turnstile as text, and that comparison drives the dirty
 * flag, the saving and the copy that outlives a reload. When the stored turnstile changes, the
 * draft follows unless it holds edits of its own. A module variable carries the open step from one
 * editor to the next while the user is away in the library, so the set-up restores the unsaved
 * draft first and reopens the step after that.
 */
import type { ModelInfo } from '#ui/data/schema/modelInfo.ts'
import type { StepKind } from '../../steps/stepKinds.ts'
import type { StepDraft } from './stepDraft.ts'
import type { EditableTurnstile, TurnstileDraft } from './turnstileDraft.ts'
import { computed, onScopeDispose, ref, watch } from 'vue'
import { cleanupSplitState } from '#ui/chat/session/splitState.ts'
import { CALL_SETTINGS } from '#ui/chat/split/callSettings.ts'
import { isChoosingFor } from '#ui/context/selector/choosing.ts'
import { generateId } from '#ui/core/generateId.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { copyRecord } from '#ui/core/json.ts'
import { logError } from '#ui/core/log/log.ts'
import { useAppToast } from '#ui/core/notices/toast.ts'
import { fetchLanguageModelConfig } from '#ui/data/modelConfigs/modelConfigs.ts'
import { useStepContexts } from './stepContexts.ts'
import { isStepComplete } from './stepDraft.ts'
import { newSteps, openTurnstile, storeTurnstile } from './turnstileDraft.ts'
import { keepUnsavedTurnstile } from './unsavedTurnstile.ts'

/** The step for which the library was opened. Steps of other turnstiles may have the same id. */
let waiting: { turnstileId?: string, stepId: string } | undefined

/** One turnstile while it is edited. `onSave` stores it; until then, changes outlive the page. */
export function useTurnstileEditor(turnstile: () => EditableTurnstile, onSave: (changed: EditableTurnstile) => void) {
  const toast = useAppToast()
  const draft = ref<TurnstileDraft>(openTurnstile(turnstile()))
  const openId = ref<string>()
  const openedStep = computed(() => draft.value.steps.find(({ id }) => id === openId.value))
  // Context that arrives for a step is written straight into the draft. If the step has been
  // removed by then, it goes into a throwaway object.
  const contexts = useStepContexts((id, context) => Object.assign(draft.value.steps.find(step => step.id === id) ?? {}, context))

  const textOf = (content: TurnstileDraft) => JSON.stringify(storeTurnstile(turnstile(), content))
  // The turnstile is opened and stored again before it is compared, so that whatever this round
  // trip fills in or reorders does not count as a change.
  const stored = computed(() => textOf(openTurnstile(turnstile())))
  const isDirty = computed(() => textOf(draft.value) !== stored.value)
  const isChoosingContext = computed(() => openId.value !== undefined && isChoosingFor(openId.value))
  const canSave = computed(() => draft.value.name.trim() !== '' && draft.value.steps.length > 0)

  let modelChoices = 0
  const isLoadingModel = ref(false)
  /** A model comes with the settings that are saved for it. Of two choices the later one counts. */
  async function chooseDefaultModel(model: Pick<ModelInfo, 'id' | 'providerId'> | null): Promise<void> {
    // Each choice takes a number. After the wait, a number that is no longer the newest means that
    // another choice or a discard came in between.
    const own = ++modelChoices
    isLoadingModel.value = model !== null
    if (!model)
      return void (draft.value.fallbackModelInfo = null)
    const { id, providerId } = model
    const saved = await fetchLanguageModelConfig({ providerId, modelId: id })
    if (own !== modelChoices)
      return
    isLoadingModel.value = false
    if (saved.isErr)
      return logError('Failed to load model config for turnstile fallback model', saved.error)
    // Every call setting gets a value, null where nothing is saved, so nothing of the previous
    // model's settings is left over.
    const settings = Object.fromEntries(CALL_SETTINGS.map(name => [name, saved.value?.value?.[name] ?? null]))
    draft.value.fallbackModelInfo = { id, providerId, ...settings }
  }

  function discardChanges(): void {
    // Makes a model lookup that is still running outdated, or its answer would land in the fresh
    // draft.
    modelChoices++
    isLoadingModel.value = false
    contexts.closeAll()
    openId.value = undefined
    draft.value = openTurnstile(turnstile())
  }

  let lastSaved: string | undefined
  // Shows what was saved here or changed elsewhere, unless the user has typed on meanwhile.
  watch(stored, (_, before) => {
    // The draft equals the text before when nothing was edited, and the last saved text when
    // nothing was typed since saving. In other cases it holds newer edits and stays.
    if ([before, lastSaved].includes(textOf(draft.value)))
      draft.value = openTurnstile(turnstile())
  })

  async function saveChanges(): Promise<void> {
    if (!canSave.value || !isDirty.value)
      return
    if (isLoadingModel.value)
      return toast.add({ severity: 'warn', summary: t('warning'), detail: t('turnstileEditor.modelIsLoading'), life: 3000 })
    // Has to come before the check and the storing, as context that is still on its way changes
    // the steps.
    await contexts.untilArrived()
    const incomplete = draft.value.steps.find(step => !isStepComplete(step))
    if (incomplete) {
      open(incomplete)
      return toast.add({ severity: 'error', summary: t('turnstileEditor.invalidEntries'), detail: t('turnstileEditor.invalidEntriesDetail'), life: 5000 })
    }
    // Not for a new turnstile: its blank start may still change, and would replace the draft.
    lastSaved = turnstile().id && textOf(draft.value)
    // The last saved text is set before this call, because storing changes the turnstile and the
    // watcher then compares the draft with it.
    onSave(storeTurnstile(turnstile(), draft.value))
  }

  function open(step: StepDraft | undefined): void {
    if (step?.kind === 'message')
      contexts.open(step)
    openId.value = step?.id
  }

  function insert(steps: StepDraft[], index: number): void {
    // For a loop this opens its start, the first of the steps put in.
    draft.value.steps.splice(index, 0, ...steps)
    open(steps[0])
  }

  // Restores at once, before the step that was waiting is looked up below, so that a step which
  // exists only in the unsaved draft is found too.
  keepUnsavedTurnstile(() => turnstile().id, () => isDirty.value ? textOf(draft.value) : undefined, unsaved => draft.value = openTurnstile(unsaved))
  // For a new turnstile with nothing waiting both sides are undefined; the search then finds no
  // step and nothing opens.
  if (waiting?.turnstileId === turnstile().id)
    open(draft.value.steps.find(({ id }) => id === waiting?.stepId))
  else if (waiting)
    cleanupSplitState({ chatSplitId: waiting.stepId })
  waiting = undefined
  // An open step is certain here, since without one the editor does not count as choosing.
  onScopeDispose(() => waiting = isChoosingContext.value ? { turnstileId: turnstile().id, stepId: openId.value! } : undefined)

  return {
    draft,
    openedStep,
    canSave,
    isDirty,
    /** The user is choosing files for the open step in the library, and will come back. */
    isChoosingContext,
    chooseDefaultModel,
    discardChanges,
    saveChanges,
    open,
    add: (kind: StepKind, index = draft.value.steps.length) => insert(newSteps(kind, draft.value.steps), index),
    // The copy needs an id of its own, because steps are found, removed and moved by id.
    clone: (step: StepDraft) => insert([copyRecord({ ...step, id: generateId() })], draft.value.steps.indexOf(step) + 1),
    remove: (step: StepDraft) => void (draft.value.steps = draft.value.steps.filter(({ id }) => id !== step.id)),
    move(step: StepDraft, to: number): void {
      // The target index counts without the moved step: moving a to 1 in a, b, c gives b, a, c.
      const others = draft.value.steps.filter(({ id }) => id !== step.id)
      draft.value.steps = others.toSpliced(to, 0, step)
    },
  }
}
