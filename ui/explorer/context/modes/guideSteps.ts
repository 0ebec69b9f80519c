import type { ContextExplorerState } from '../explorerState.ts'
import type { ContextExplorerGuide, GuidedMode } from './explorerModes.ts'
import { EXPLORER_ENGINES } from '../tables/engines.ts'

export type GuideStep = 'machine' | 'server' | 'engine' | 'model' | 'length' | 'requests' | 'prompt' | 'room'

/** What each guided mode asks, one after the other. The texts under `guide` say it. */
export const GUIDE_STEPS: Record<GuidedMode, GuideStep[]> = {
  fit: ['machine', 'model', 'length'],
  serve: ['server', 'model', 'requests'],
  learn: ['engine', 'prompt', 'room'],
}

/** A server must answer several people at once. */
export function isEngineChosen({ mode, engineSelected }: ContextExplorerGuide, { engine }: ContextExplorerState): boolean {
  return engineSelected && (mode !== 'serve' || EXPLORER_ENGINES[engine].supportsConcurrency)
}

export function canAdvance(step: GuideStep, guide: ContextExplorerGuide, state: ContextExplorerState): boolean {
  return step === 'model' ? state.model !== '' : isEngineChosen(guide, state)
}
