/*
 * Runs the simulation on fake timers and compares the chips in the window, written as a string of
 * letters, after whole turns. It covers the overflow behaviours, a reset in the middle of a turn,
 * and auto-play until its scope is stopped.
 */
import type { ContextExplorerState } from '../explorerState.ts'
import type { PromptRecipe } from './promptRecipe.ts'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, reactive } from 'vue'
import { createExplorerState } from '../explorerState.ts'
import { createPromptRecipe } from './promptRecipe.ts'
import { useTokenSimulation } from './useTokenSimulation.ts'

// The simulation waits between its phases, so the clock is moved by hand.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A window of 16 chips, unless the state says otherwise. */
function start(state: Partial<ContextExplorerState>, recipe: Partial<PromptRecipe>) {
  // Gives the simulation's watcher and its clean-up an owner that a test can stop.
  const scope = effectScope()
  const promptRecipe = reactive({ ...createPromptRecipe(), ...recipe })
  const simulation = scope.run(() => useTokenSimulation(reactive({ ...createExplorerState(), ...state }), promptRecipe))!
  return {
    ...simulation,
    promptRecipe,
    scope,
    /** A letter for each chip of system, input and output, in their order; capitals lie within the limit. */
    shown: () => simulation.tokens.value.map(({ type, exitReason }) => exitReason ? type[0] : type[0]!.toUpperCase()).join(''),
    // The time is ample for the turns in these tests, including the waits when chips leave.
    async turn() {
      simulation.step()
      await vi.advanceTimersByTimeAsync(10_000)
    },
  }
}

// In the Ollama row, 2048 tokens of history make 8 chips and the message one more, so the first
// turn ends at 14 of 16. The second adds 1 and then 4, which makes 19, so the 3 oldest leave: the
// system chip and two of input.
it.each<[string, Partial<ContextExplorerState>, Partial<PromptRecipe>, turns: string[], overflow?: string]>([
  ['sends the rules once', {}, {}, ['SIOO', 'SIOOIOO']],
  ['drops the oldest under Ollama', {}, { historyTokens: 2048, outputTokens: 1024 }, ['SIIIIIIIIIOOOO', 'IIIIIIIOOOOIOOOO'], 'silent-truncation'],
  ['refuses the answer alone under vLLM', { engine: 'vllm' }, { historyTokens: 3072, outputTokens: 1024 }, [`S${'I'.repeat(13)}`], 'error-rejection'],
  ['refuses the message with all that follows', { engine: 'vllm' }, { historyTokens: 3840, outputTokens: 1 }, [`S${'I'.repeat(15)}`], 'error-rejection'],
  ['trims the prompt to what is allowed', { engine: 'vllm' }, { historyTokens: 3840, outputTokens: 1024, truncatePromptTokens: 2048 }, ['IIIIIIIIOOOO', 'IIIOOOOIOOOO'], 'prompt-truncation'],
  ['grows past the limit under MLX', { engine: 'mlx' }, { historyTokens: 2560, outputTokens: 1024 }, [`S${'I'.repeat(11)}OOOO`, `S${'I'.repeat(11)}OOOOioooo`], 'unbounded-growth'],
])('%s', async (_, state, recipe, turns, overflow) => {
  const simulation = start(state, recipe)
  for (const expected of turns) {
    await simulation.turn()
    expect(simulation.shown()).toBe(expected)
  }
  expect(simulation.overflow.value).toBe(overflow)
})

it('leaves nothing of a turn that a reset cuts short', async () => {
  // The history takes 15 chips and fills the window with the system chip, so the message has to
  // push one out.
  const simulation = start({}, { historyTokens: 3840, outputTokens: 1024 })
  simulation.step()
  // Now the first chips are on their way out.
  await vi.advanceTimersByTimeAsync(1300)
  expect(simulation.tokens.value.some(({ exiting }) => exiting)).toBe(true)
  simulation.reset()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(simulation.shown()).toBe('')
  await simulation.turn()
  expect(simulation.tokens.value.length).toBe(16)
})

it('plays one turn after the other until the page goes', async () => {
  const simulation = start({}, {})
  simulation.play()
  simulation.simulationSpeed.value = 4
  await vi.advanceTimersByTimeAsync(4000)
  // The third turn is still running here, but its output chips are already in the list.
  expect(simulation.shown()).toBe('SIOOIOOIOO')
  simulation.scope.stop()
  // The wait of the turn in progress is not cancelled; it runs out without adding anything.
  expect(vi.getTimerCount()).toBeLessThanOrEqual(1)
  await vi.advanceTimersByTimeAsync(4000)
  expect(simulation.shown()).toBe('')
  expect(vi.getTimerCount()).toBe(0)
})
