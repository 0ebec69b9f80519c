/*
 * Keeps the state of guided lessons: the filtered list, the lesson awaiting confirmation, the
 * running one with its step, and the one just completed. Only ids are stored, and the lessons are
 * looked up from them. startLesson sets the pending id, confirmPendingLesson prepares the
 * simulator and makes that id active, and endLesson clears it, keeping it as completed if the end
 * is celebrated. While a lesson runs, a ticker has the step's guard evaluated again.
 */
import type { ContextExplorerGuide } from '../modes/explorerModes.ts'
import type { ContextExplorerSimulator } from '../useContextExplorerSimulator.ts'
import type { ContextExplorerLesson, ContextExplorerLessonLevel } from './lesson.ts'
import { useIntervalFn } from '@vueuse/core'
import { computed, reactive, ref } from 'vue'
import { holdsWords } from '#shared/searchWords.ts'
import { useCelebrations } from '#ui/kit/celebrations/useCelebrations.ts'
import { compareLessons } from './lesson.ts'
import { lessonCatalogue } from './lessonCatalogue.ts'

/** Guards may look at the page itself, which tells nobody when it changes. */
const GUARD_PERIOD = 200

/** Leads from the choice of a lesson through its steps to its end. */
export function useContextExplorerLessons(
  { simulator, guide, selectMode }: {
    simulator: ContextExplorerSimulator
    guide: ContextExplorerGuide
    selectMode: (mode: ContextExplorerGuide['mode']) => void
  },
) {
  const { state, promptRecipe } = simulator
  const lessonDialogOpen = ref(false)
  const lessonQuery = ref('')
  const lessonLevel = ref<ContextExplorerLessonLevel | 'all'>('all')
  const pendingId = ref<string>()
  const completedId = ref<string>()
  const activeId = ref<string>()
  const activeLessonStep = ref(0)
  const guardTick = ref(0)
  // Does not start by itself: confirmPendingLesson resumes it and endLesson pauses it.
  const ticker = useIntervalFn(() => guardTick.value++, GUARD_PERIOD, { immediate: false })

  const lessons = computed(() => lessonCatalogue().sort(compareLessons))
  const findLesson = (id?: string) => lessons.value.find(lesson => lesson.id === id)
  const pendingLesson = computed(() => findLesson(pendingId.value))
  const completedLesson = computed(() => findLesson(completedId.value))
  const activeLesson = computed(() => findLesson(activeId.value))
  const activeStep = computed(() => activeLesson.value?.steps[activeLessonStep.value])
  // Undefined after the last lesson too, as the index then points past the end of the list.
  const nextLessonAfterCompleted = computed(() => completedLesson.value && lessons.value[lessons.value.indexOf(completedLesson.value) + 1])

  const filteredLessons = computed(() => lessons.value.filter(({ level, title, description }) =>
    (lessonLevel.value === 'all' || level === lessonLevel.value) && holdsWords(`${title} ${description}`, lessonQuery.value)))

  /** An empty window beside the button would only take the place of the text. */
  const activeStepSpotlights = computed(() => activeStep.value?.anchor === 'cl-sim-step' && !simulator.tokens.length ? [] : activeStep.value?.spotlights ?? [])
  const lessonNextDisabled = computed(() => {
    // Reading the tick makes it a dependency, so the guard runs again after each period even if no
    // reactive value has changed.
    void guardTick.value
    // Only an explicit false blocks. A step without a guard yields undefined and leaves the button
    // enabled.
    return activeStep.value?.guard?.({ state, result: simulator.result, guide, promptRecipe, tokens: simulator.tokens }) === false
  })

  // Applies the lesson's start values over the present state; what the lesson does not name stays,
  // except for truncatePromptTokens, which falls back to 0.
  function prepare({ start = {} }: ContextExplorerLesson): void {
    selectMode(start.mode ?? 'explorer')
    guide.engineSelected = start.engineSelected ?? guide.engineSelected
    // Hardware is taken out because assigning it with the rest would replace the whole object and
    // lose the fields that the lesson leaves open.
    const { engine, hardware, ...rest } = start.state ?? {}
    // The lesson's own values win over the engine's usual ones.
    if (engine)
      simulator.setEngine(engine)
    Object.assign(state, rest)
    Object.assign(state.hardware, hardware)
    Object.assign(promptRecipe, { truncatePromptTokens: 0, ...start.prompt })
    simulator.reset()
  }

  function endLesson(celebrate: boolean): void {
    ticker.pause()
    if (celebrate) {
      // Must come before activeId is cleared below, or no lesson would count as completed.
      completedId.value = activeId.value
      void useCelebrations().burst({ particleCount: 80, spread: 55, startVelocity: 40 })
    }
    activeId.value = undefined
    activeLessonStep.value = 0
  }

  /** Asks first; nothing is changed yet. */
  function startLesson({ id }: ContextExplorerLesson): void {
    // Starting another lesson drops a running one without marking it as completed.
    endLesson(false)
    lessonDialogOpen.value = false
    completedId.value = undefined
    pendingId.value = id
  }

  function cancelPendingLesson(): void {
    pendingId.value = undefined
  }

  function confirmPendingLesson(): void {
    if (!pendingLesson.value)
      return
    prepare(pendingLesson.value)
    // The id moves from pending to active, so it must be copied before the next line clears it.
    activeId.value = pendingId.value
    pendingId.value = undefined
    activeLessonStep.value = 0
    ticker.resume()
  }

  // In a lesson of three steps, indexes 0 and 1 advance and index 2 ends the lesson.
  function goOn(celebrate: boolean): void {
    if (activeLesson.value && activeLessonStep.value < activeLesson.value.steps.length - 1)
      activeLessonStep.value++
    else
      endLesson(celebrate)
  }

  function closeCompletion(): void {
    completedId.value = undefined
  }

  function openAllLessonsFromCompletion(): void {
    closeCompletion()
    lessonDialogOpen.value = true
  }

  // Unwraps the refs, so that users read and write the fields without .value.
  return reactive({
    lessonDialogOpen,
    lessonQuery,
    lessonLevel,
    lessons,
    filteredLessons,
    pendingLesson,
    completedLesson,
    nextLessonAfterCompleted,
    activeLesson,
    activeLessonStep,
    activeStep,
    activeStepSpotlights,
    lessonNextDisabled,
    startLesson,
    cancelPendingLesson,
    confirmPendingLesson,
    // Does not ask the guard itself; lessonNextDisabled reports its answer. On the last step this
    // marks the lesson as completed, while skipping ends it without that.
    nextLessonStep: () => goOn(true),
    /** Goes on even if the step is not done. */
    skipLessonStep: () => goOn(false),
    prevLessonStep() {
      activeLessonStep.value = Math.max(0, activeLessonStep.value - 1)
    },
    endLesson,
    closeCompletion,
    openAllLessonsFromCompletion,
    // After the last lesson there is no next one, so the list opens instead.
    goToNextLessonFromCompletion() {
      if (nextLessonAfterCompleted.value)
        startLesson(nextLessonAfterCompleted.value)
      else
        openAllLessonsFromCompletion()
    },
  })
}
