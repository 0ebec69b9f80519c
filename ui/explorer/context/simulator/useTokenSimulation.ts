/*
 * Simulates requests entering a context window as timed phases that the page can animate. A turn
 * adds the system prompt and history if the window is empty, then the message, then the answer;
 * each part first asks decideContextOverflow what to do. Chips that must leave are marked, removed
 * after a wait, and then the new ones enter. Each turn carries the epoch in which it began and
 * compares it after waiting, so that a reset can abandon it.
 */
import type { ContextExplorerState } from '../explorerState.ts'
import type { OverflowBehavior } from '../tables/engines.ts'
import type { PromptRecipe } from './promptRecipe.ts'
import type { ChipType, TokenChip } from './tokenChips.ts'
import { promiseTimeout } from '@vueuse/core'
import { onScopeDispose, reactive, ref, watch } from 'vue'
import { EXPLORER_ENGINES } from '../tables/engines.ts'
import { decideContextOverflow } from './decideContextOverflow.ts'
import { countRecipeTokens } from './promptRecipe.ts'
import { toChips } from './tokenChips.ts'

/** In milliseconds, as long as the animations of the slots. */
const ENTER_TIME = 600
const LEAVE_TIME = 800
const PLACEHOLDER_TIME = 400
/**
 * Adding a part takes 600 ms, or 800 + 1000 + 400 + 600 = 2800 ms if older chips must leave first.
 */
const PAUSE_AFTER_LEAVING = 1000
/** Between two turns of auto-play at normal speed. */
const TURN_PERIOD = 900

/** Plays how a conversation fills the context window, turn by turn. */
export function useTokenSimulation(state: ContextExplorerState, promptRecipe: PromptRecipe) {
  /** The oldest first. */
  const tokens = ref<TokenChip[]>([])
  const isSimulating = ref(false)
  const isTurnRunning = ref(false)
  const simulationSpeed = ref(1)
  /** How the engine met the limit in the latest turn. */
  const overflow = ref<OverflowBehavior>()

  /** Each reset begins a new epoch. A turn of an earlier epoch ends without a trace. */
  let epoch = 0
  let nextId = 1
  let timer: ReturnType<typeof setInterval> | undefined

  // Read anew on each use, since the state may change while a turn waits.
  const chipLimit = () => toChips(state.contextLengthOverride)
  const liveChips = () => tokens.value.filter(({ exiting }) => !exiting)

  async function truncateOldest(count: number, turn: number): Promise<void> {
    if (count <= 0)
      return
    // The chips stay in the list while they leave, so that they can still be drawn, but liveChips
    // no longer counts them.
    liveChips().slice(0, count).forEach(chip => Object.assign(chip, { exiting: true, exitReason: 'truncated' }))
    await promiseTimeout(LEAVE_TIME)
    if (turn !== epoch)
      return
    tokens.value = liveChips()
    await promiseTimeout(PAUSE_AFTER_LEAVING)
  }

  /** Answers whether the turn goes on: it ends after a refusal or a reset. */
  async function addTokens(type: ChipType, count: number, overflowBehavior: OverflowBehavior, turn: number): Promise<boolean> {
    const decide = (incomingChips: number) =>
      decideContextOverflow({ activeChips: liveChips().length, incomingChips, chipLimit: chipLimit(), overflowBehavior })
    const { status, chipsToInsert, chipsToTruncate } = decide(toChips(count))
    if (status === 'rejected' || chipsToTruncate > 0)
      overflow.value = overflowBehavior
    // Nothing to add, such as an empty history, lets the turn go on; only a refusal ends it.
    if (status !== 'added')
      return status === 'noop'

    const placeholder = chipsToTruncate > 0
    await truncateOldest(chipsToTruncate, turn)
    if (turn !== epoch)
      return false
    // The window may have another size by now.
    const limit = chipLimit()
    const added = Array.from({ length: decide(chipsToInsert).chipsToInsert }, (_, index) => {
      // With 15 chips in a window of 16, the first of 4 new ones still fits and the other 3 lie
      // past the limit.
      const isPastLimit = overflowBehavior === 'unbounded-growth' && tokens.value.length + index >= limit
      // Must be reactive here, because the flags are changed below through this very array;
      // changes to plain objects would not update the page.
      return reactive<TokenChip>({ id: nextId++, type, entering: !placeholder, exiting: false, placeholder, exitReason: isPastLimit ? 'oom' : undefined })
    })
    tokens.value = [...tokens.value, ...added]
    if (added.some(({ exitReason }) => exitReason))
      overflow.value = overflowBehavior

    if (placeholder) {
      await promiseTimeout(PLACEHOLDER_TIME)
      added.forEach(chip => Object.assign(chip, { placeholder: false, entering: true }))
    }
    await promiseTimeout(ENTER_TIME)
    added.forEach(chip => chip.entering = false)
    return turn === epoch
  }

  async function runTurn(turn: number): Promise<void> {
    overflow.value = undefined
    const { system, history, user, output, truncatePrompt } = countRecipeTokens(promptRecipe)
    const isTrimming = state.engine === 'vllm' && truncatePrompt > 0
    const { overflowBehavior } = EXPLORER_ENGINES[state.engine]
    // Trimming concerns the prompt only. The answer keeps the engine's own behaviour and can still
    // be refused.
    const promptBehavior = isTrimming ? 'prompt-truncation' : overflowBehavior

    /** vLLM cuts the start of a prompt that is longer than `truncatePromptTokens`. */
    async function trimPrompt(): Promise<boolean> {
      // With 16 live chips and 2048 tokens allowed, which are 8 chips, the 8 oldest leave.
      const excess = liveChips().length - Math.min(chipLimit(), toChips(truncatePrompt))
      if (isTrimming && chipLimit() > 0 && excess > 0) {
        overflow.value = promptBehavior
        await truncateOldest(excess, turn)
      }
      return turn === epoch
    }

    // Taken before anything is added, since system prompt and history are sent only into an empty
    // window.
    const isFirst = !tokens.value.length
    if (isFirst && !(await addTokens('system', system, promptBehavior, turn) && await addTokens('input', history, promptBehavior, turn) && await trimPrompt()))
      return
    if (await addTokens('input', user, promptBehavior, turn) && await trimPrompt())
      await addTokens('output', output, overflowBehavior, turn)
  }

  /** One turn at a time. */
  async function simulateTurn(): Promise<void> {
    if (isTurnRunning.value)
      return
    const turn = epoch
    isTurnRunning.value = true
    await runTurn(turn)
    // After a reset, another turn may be running already, and its flag must not be cleared by this
    // one.
    if (turn === epoch)
      isTurnRunning.value = false
  }

  function pause(): void {
    clearInterval(timer)
    timer = undefined
    isSimulating.value = false
  }

  function play(): void {
    if (timer !== undefined)
      return
    isSimulating.value = true
    void simulateTurn()
    // Speed shortens only the period between attempts, to 225 ms at speed 4. The phases keep their
    // length, and ticks during a turn are ignored.
    timer = setInterval(simulateTurn, TURN_PERIOD / simulationSpeed.value)
  }

  function step(): void {
    pause()
    void simulateTurn()
  }

  function reset(): void {
    pause()
    // Makes the waiting turn stale, as its pending timeout cannot be cancelled.
    epoch++
    isTurnRunning.value = false
    nextId = 1
    tokens.value = []
    overflow.value = undefined
  }

  watch(simulationSpeed, () => {
    if (!isSimulating.value)
      return
    // An interval keeps its period, so a new speed needs a new timer.
    pause()
    play()
  })
  // Stops the timer and abandons a running turn when the owner goes.
  onScopeDispose(reset)

  return { tokens, isSimulating, isTurnRunning, simulationSpeed, overflow, play, pause, step, reset }
}
