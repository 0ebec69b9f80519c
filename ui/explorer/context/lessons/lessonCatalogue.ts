/*
 * Defines the explorer's lessons and joins them with their texts. LESSONS holds what does not
 * depend on the language: the starting values, the elements that steps point at, and the guards
 * that decide when a step is done. lessonCatalogue looks up the texts by lesson id and step key
 * and returns complete lessons. Guards see the situation handed to them, so the starting values of
 * a lesson and its guards belong together: changing one can make a step done from the start or
 * impossible to finish.
 */
import type { ContextExplorerState } from '../explorerState.ts'
import type { ChipType, TokenChip } from '../simulator/tokenChips.ts'
import type { ContextExplorerLesson, ContextExplorerLessonStep } from './lesson.ts'
import { t } from '#ui/core/i18n/i18n.ts'

/**
 * A step carries a key in place of its title and body. Lesson ids and step keys are parts of the
 * text paths, so renaming one means renaming its texts as well.
 */
type LessonEntry = Omit<ContextExplorerLesson, 'title' | 'description' | 'steps'> & {
  steps: (Omit<ContextExplorerLessonStep, 'title' | 'body'> & { key: string })[]
}

/**
 * Chips that are still coming, going or only holding a place do not count, so a guard is not met
 * halfway through a movement.
 */
const hasArrived = ({ exiting, entering, placeholder }: TokenChip) => !exiting && !entering && !placeholder
/**
 * Leaves out chips that are on their way out. The 'overflow' step therefore also asks isAnswered,
 * which fails while any chip is still moving; a count of 0 system chips then means that they are
 * gone.
 */
const countChips = (tokens: TokenChip[], type: ChipType) => tokens.filter(chip => chip.type === type && hasArrived(chip)).length
/** A step is done when its turn has ended with an answer, since no other turn can begin before. */
const isAnswered = (tokens: TokenChip[]) => tokens.at(-1)?.type === 'output' && tokens.every(hasArrived)
/** In thousands, as the sliders show it: 7680 is "8K". */
const lengthOf = ({ contextLengthOverride }: ContextExplorerState) => Math.round(contextLengthOverride / 1024)
/**
 * Waits for the list to be empty, so chips that are still leaving hold the step open.
 */
const isEmptied: ContextExplorerLessonStep['guard'] = ({ tokens }) => tokens.length === 0

/** Shows the button and, once there is something to see, the window. */
const simulate = { anchor: 'cl-sim-step', scrollAnchor: 'cl-model-view', side: 'top', spotlights: ['cl-model-view'] } as const
/**
 * The lessons whose guards look at the memory result start from this card, since another size
 * would move the point where something stops fitting. They share this one object, and the
 * catalogue passes it on without copying, so a lesson's start has to copy the values and not
 * change them in place.
 */
const card24GB = { vramGB: 24, ramGB: 64, isUnifiedMemory: false }

/** Titles and texts are in the locales under `lessons`, by the names given here. */
const LESSONS: LessonEntry[] = [
  {
    id: 'machine',
    level: 'beginner',
    minutes: 2,
    start: { mode: 'fit', engineSelected: false },
    steps: [
      { key: 'card', anchor: 'cl-hardware-preset', spotlights: ['cl-vram-slider'], side: 'right' },
      { key: 'engine', anchor: 'cl-engine-select', side: 'right', guard: ({ guide }) => guide.engineSelected },
    ],
  },
  {
    id: 'window',
    level: 'beginner',
    minutes: 3,
    start: { state: { engine: 'ollama', model: '7b', contextLengthOverride: 4096 }, prompt: { historyTokens: 0, outputTokens: 512 } },
    steps: [
      { key: 'send', ...simulate, guard: ({ tokens }) => isAnswered(tokens) },
      { key: 'read', anchor: 'cl-model-view', side: 'bottom' },
      { key: 'again', ...simulate, guard: ({ tokens }) => countChips(tokens, 'output') > 2 },
    ],
  },
  {
    id: 'rules',
    level: 'beginner',
    minutes: 4,
    start: { state: { engine: 'ollama', model: '7b', contextLengthOverride: 4096 }, prompt: { historyTokens: 2048, outputTokens: 1024 } },
    steps: [
      { key: 'fill', ...simulate, guard: ({ tokens }) => isAnswered(tokens) },
      { key: 'overflow', ...simulate, guard: ({ tokens }) => isAnswered(tokens) && countChips(tokens, 'system') === 0 },
      { key: 'room', anchor: 'cl-engine-param-num_ctx', side: 'right', guard: ({ state }) => lengthOf(state) >= 8 },
      { key: 'reset', anchor: 'cl-sim-reset', side: 'top', guard: isEmptied },
      { key: 'keep', ...simulate, guard: ({ tokens }) => countChips(tokens, 'output') > 4 },
    ],
  },
  {
    id: 'fit',
    level: 'beginner',
    minutes: 5,
    start: { state: { engine: 'ollama', model: '', quantization: 'q4', kvCacheDtype: 'fp16', hardware: card24GB, contextLengthOverride: 4096 } },
    steps: [
      { key: 'model', anchor: 'cl-model-select', side: 'right', guard: ({ state }) => state.model === '32b' },
      { key: 'full', anchor: 'cl-precision-select', side: 'right', guard: ({ state }) => state.quantization === 'fp16' },
      { key: 'small', anchor: 'cl-precision-select', side: 'right', guard: ({ state }) => state.quantization === 'q4' },
      { key: 'grow', anchor: 'cl-engine-param-num_ctx', side: 'right', guard: ({ result }) => result.fitStatus === 'no-fit' },
      { key: 'shrink', anchor: 'cl-engine-param-num_ctx', side: 'right', guard: ({ result }) => result.fitStatus !== 'no-fit' },
    ],
  },
  {
    id: 'endless',
    level: 'intermediate',
    minutes: 3,
    start: { state: { engine: 'mlx', model: '7b', contextLengthOverride: 4096 }, prompt: { historyTokens: 2048, outputTokens: 1024 } },
    steps: [
      {
        key: 'play',
        anchor: 'cl-sim-play',
        spotlights: ['cl-model-view'],
        side: 'top',
        // Looks at the reason alone and not at hasArrived, so a chip that is still on its way out
        // already meets the guard. It has to be in the list at that moment, as nothing here
        // remembers it.
        guard: ({ tokens }) => tokens.some(({ exitReason }) => exitReason === 'oom'),
      },
      { key: 'edge', anchor: 'cl-model-view', side: 'bottom' },
      { key: 'stop', anchor: 'cl-sim-reset', side: 'top', guard: isEmptied },
    ],
  },
  {
    id: 'precision',
    level: 'intermediate',
    minutes: 4,
    start: { state: { engine: 'ollama', model: '14b', quantization: 'fp16', kvCacheDtype: 'fp16', hardware: card24GB, contextLengthOverride: 8192 } },
    steps: [
      { key: 'half', anchor: 'cl-precision-select', side: 'right', guard: ({ state }) => state.quantization === 'int8' },
      { key: 'quarter', anchor: 'cl-precision-select', side: 'right', guard: ({ state }) => state.quantization === 'q4' },
      { key: 'spend', anchor: 'cl-engine-param-num_ctx', side: 'right', guard: ({ state, result }) => lengthOf(state) >= 32 && result.fitStatus !== 'no-fit' },
    ],
  },
  {
    id: 'refusal',
    level: 'intermediate',
    minutes: 6,
    start: { state: { engine: 'vllm', model: '7b', contextLengthOverride: 8192 }, prompt: { historyTokens: 7936, outputTokens: 1024 } },
    steps: [
      { key: 'send', ...simulate, guard: ({ tokens }) => countChips(tokens, 'input') > 0 },
      { key: 'trim', anchor: 'cl-vllm-overflow-mode', side: 'right', guard: ({ promptRecipe }) => promptRecipe.truncatePromptTokens > 0 },
      {
        key: 'keep',
        anchor: 'cl-vllm-truncate-slider',
        side: 'right',
        // A cap of 0 means that the prompt is not cut, so it is ruled out first; otherwise the sum
        // alone could pass without a cap. With the starting values of 1024 tokens for the answer
        // and a window of 8192, the cap may be at most 7168.
        guard: ({ state, promptRecipe }) =>
          promptRecipe.truncatePromptTokens > 0 && promptRecipe.truncatePromptTokens + promptRecipe.outputTokens <= state.contextLengthOverride,
      },
      { key: 'reset', anchor: 'cl-sim-reset', side: 'top', guard: isEmptied },
      { key: 'again', ...simulate, guard: ({ tokens }) => isAnswered(tokens) },
    ],
  },
  {
    id: 'team',
    level: 'advanced',
    minutes: 6,
    start: {
      state: { engine: 'vllm', model: '7b', quantization: 'q4', kvCacheDtype: 'fp16', hardware: card24GB, contextLengthOverride: 8192, concurrentUsers: 1 },
    },
    steps: [
      { key: 'twelve', anchor: 'cl-concurrency-slider', side: 'right', guard: ({ state }) => state.concurrentUsers >= 12 },
      { key: 'limit', anchor: 'cl-concurrency-slider', side: 'right', guard: ({ state, result }) => state.concurrentUsers > result.maxConcurrentUsers },
      {
        key: 'shorter',
        anchor: 'cl-engine-param-max_model_len',
        side: 'right',
        // The exact opposite of the guard before, so it cannot hold at the moment that step is
        // completed. A shorter context makes each conversation's cache smaller and raises the
        // maximum; setting fewer users meets the guard, too.
        guard: ({ state, result }) => state.concurrentUsers <= result.maxConcurrentUsers,
      },
      { key: 'share', anchor: 'cl-engine-param-gpu_memory_utilization', side: 'right', guard: ({ state }) => state.gpuMemoryUtilization < 0.9 },
    ],
  },
]

/** All lessons as the language shows them, in their order. */
export function lessonCatalogue(): ContextExplorerLesson[] {
  // The texts are looked up on each call and not kept, and LESSONS itself stays unchanged.
  // Starting values and guards are handed on by reference.
  return LESSONS.map(({ steps, ...lesson }) => {
    // The title of the step 'send' in the lesson 'window' is at
    // contextExplorer.lessons.window.send.title. A step must not have the key 'title' or
    // 'description', because the lesson's own texts are at those paths.
    const text = (key: string) => t(`contextExplorer.lessons.${lesson.id}.${key}`)
    // The key is taken out of each step here, so the finished steps carry texts only, while the
    // lesson keeps its id.
    return {
      ...lesson,
      title: text('title'),
      description: text('description'),
      steps: steps.map(({ key, ...step }) => ({ ...step, title: text(`${key}.title`), body: text(`${key}.body`) })),
    }
  })
}
