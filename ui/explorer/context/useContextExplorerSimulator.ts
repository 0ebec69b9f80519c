/*
 * Creates the single reactive object through which the context explorer is read and changed. The
 * state and the prompt recipe are the sources; the memory result and the overflow behaviour are
 * computed from them, so the setters only write to the state and never refresh a result. The
 * address is the second way in and out: a link is read into the state, and the state is written
 * back as a query.
 */
import type { InjectionKey } from 'vue'
import type { ExplorerMode } from './modes/explorerModes.ts'
import type { EngineId } from './tables/engines.ts'
import type { ScenarioPreset } from './tables/scenarios.ts'
import { computed, reactive } from 'vue'
import { useRoute, useRouter } from 'vue-router'
import { computeMemoryFit, getTrainedContextLength } from './computeMemoryFit.ts'
import { readModeFromUrl, toExplorerQuery, useContextExplorerUrlSync } from './explorerAddress.ts'
import { createExplorerState } from './explorerState.ts'
import { countRecipeTokens, createPromptRecipe } from './simulator/promptRecipe.ts'
import { useTokenSimulation } from './simulator/useTokenSimulation.ts'
import { EXPLORER_ENGINES, isEngineId } from './tables/engines.ts'
import { EXPLORER_HARDWARE_PRESETS } from './tables/hardware.ts'

/** All that the explorer's panels show and change. It lives as long as the page. */
export function useContextExplorerSimulator() {
  // Route and router are injected by Vue, so this function has to be called during a component's
  // setup.
  const route = useRoute()
  const router = useRouter()
  const state = reactive(createExplorerState())
  const promptRecipe = reactive(createPromptRecipe())
  const result = computed(() => computeMemoryFit(state))
  const simulation = useTokenSimulation(state, promptRecipe)
  // A positive prompt truncation in the recipe counts for vLLM alone; any other engine keeps the
  // behaviour from its table, whatever the recipe says.
  const effectiveOverflowBehavior = computed(() =>
    state.engine === 'vllm' && countRecipeTokens(promptRecipe).truncatePrompt > 0 ? 'prompt-truncation' : EXPLORER_ENGINES[state.engine].overflowBehavior)

  /** Begins with the engine's usual context length. */
  function setEngine(id: EngineId): void {
    // An unknown id leaves the state as it is; looking it up in the table would fail at the
    // destructuring below.
    if (!isEngineId(id))
      return
    const { defaultContextTokens, supportsConcurrency } = EXPLORER_ENGINES[id]
    state.engine = id
    simulation.reset()
    // 'model-config' is a marker, not a length: the engine then takes what the currently chosen
    // model was trained for.
    state.contextLengthOverride = defaultContextTokens === 'model-config' ? getTrainedContextLength(state.model) : defaultContextTokens
    // An engine that supports concurrency keeps the counts that were set before.
    if (!supportsConcurrency)
      Object.assign(state, { concurrentUsers: 1, parallelSequences: 1 })
    // Choosing vLLM again also puts back 0.9 over a value set in between.
    if (id === 'vllm')
      state.gpuMemoryUtilization = 0.9
  }

  function applyPreset({ engine, model, contextLength, concurrentUsers }: ScenarioPreset): void {
    // Has to come first, because it sets a context length and perhaps the user count itself. For
    // 'support' the engine's usual length is then replaced by 8192, and the users become 16.
    setEngine(engine)
    Object.assign(state, { model, contextLengthOverride: contextLength, concurrentUsers })
    // The scenario 'team' thus gets 4 parallel sequences for its 4 users.
    if (engine === 'llamacpp')
      state.parallelSequences = concurrentUsers
  }

  function applyHardwarePreset(key: string): void {
    // Only the three memory fields go into a new object, so later changes to the state do not
    // reach the table. An unknown key changes nothing.
    const preset = EXPLORER_HARDWARE_PRESETS.find(preset => preset.key === key)
    if (preset)
      state.hardware = { vramGB: preset.vramGB, ramGB: preset.ramGB, isUnifiedMemory: preset.isUnifiedMemory }
  }

  // Wrapping in `reactive` unwraps the computed values, so panels read `simulator.result` without
  // `.value`.
  return reactive({
    ...simulation,
    state,
    promptRecipe,
    result,
    /** What happens to a prompt that is too long. */
    effectiveOverflowBehavior,
    setEngine,
    applyPreset,
    applyHardwarePreset,
    /** A link names the whole configuration: what it leaves out has its first value. */
    syncFromUrl(forcedEngine?: EngineId) {
      // Assigns into the existing object, since the computed values and the simulation hold on to
      // it. The prompt recipe is not reset here.
      Object.assign(state, createExplorerState())
      return useContextExplorerUrlSync({ state, query: route.query, forcedEngine })
    },
    readModeFromUrl: () => readModeFromUrl(route.query),
    // Replaces the current history entry, so moving a slider does not fill the back button with
    // steps.
    updateUrl: (mode?: ExplorerMode) => router.replace({ query: toExplorerQuery(state, mode) }),
  })
}

export type ContextExplorerSimulator = ReturnType<typeof useContextExplorerSimulator>

/** The page provides it to its panels. */
export const SIMULATOR: InjectionKey<ContextExplorerSimulator> = Symbol('simulator of the context explorer')
