import type { MemoryFitResult } from '../computeMemoryFit.ts'
import type { ContextExplorerState } from '../explorerState.ts'
import type { ContextExplorerGuide, ExplorerMode } from '../modes/explorerModes.ts'
import type { PromptRecipe } from '../simulator/promptRecipe.ts'
import type { TokenChip } from '../simulator/tokenChips.ts'
import type { Side } from './placePopover.ts'
import { compareTexts } from '#ui/core/texts/compareNames.ts'

export type ContextExplorerLessonLevel = 'beginner' | 'intermediate' | 'advanced'

/** What a step may look at to see whether it is done. */
export interface LessonSituation {
  state: ContextExplorerState
  result: MemoryFitResult
  guide: ContextExplorerGuide
  promptRecipe: PromptRecipe
  tokens: TokenChip[]
}

export interface ContextExplorerLessonStep {
  title: string
  body: string
  /** The `data-cl-anchor` of the element that the step is about. */
  anchor: string
  /** What is scrolled into view in its place. */
  scrollAnchor?: string
  side?: Side
  /** Anchors that stay bright, too. */
  spotlights?: readonly string[]
  /** The user cannot go on to the next step until this returns true. */
  guard?: (situation: LessonSituation) => boolean
}

export interface ContextExplorerLesson {
  id: string
  title: string
  description: string
  level: ContextExplorerLessonLevel
  minutes: number
  steps: ContextExplorerLessonStep[]
  start?: {
    /** The Free Explorer, if not named. */
    mode?: Exclude<ExplorerMode, 'welcome'>
    engineSelected?: boolean
    state?: Partial<Omit<ContextExplorerState, 'hardware'>> & { hardware?: Partial<ContextExplorerState['hardware']> }
    prompt?: Partial<PromptRecipe>
  }
}

/** In their order. The texts under `levels` name them. */
export const lessonLevels: Record<ContextExplorerLessonLevel, { icon: string, iconClass: string }> = {
  beginner: { icon: 'tabler:leaf', iconClass: 'text-success' },
  intermediate: { icon: 'tabler:flame', iconClass: 'text-warning' },
  advanced: { icon: 'tabler:diamond', iconClass: 'text-error' },
}
const ranks = Object.keys(lessonLevels)

/** Easy ones first, then short ones. */
export function compareLessons(a: ContextExplorerLesson, b: ContextExplorerLesson): number {
  return ranks.indexOf(a.level) - ranks.indexOf(b.level) || a.minutes - b.minutes || compareTexts(a.title, b.title)
}
