import type { MatchmakerModel } from './matchmakerModels.ts'
import type { StrengthWeight } from './strengths.ts'
import { isMeasure } from './strengths.ts'

export interface MatchmakerRankedModel extends MatchmakerModel {
  /** The best model has 100 and the others their share of it. */
  strengthScore: number
}

function scoreOf({ strengths, extras }: MatchmakerModel, gravity: StrengthWeight[]): number {
  return gravity.reduce((sum, { key, value }) => sum + value * ((isMeasure(key) ? extras[key]?.normalized : strengths[key]) ?? 0), 0)
}

/** The best first; equal ones keep their order. Without any weight there is nothing to rank by. */
export function rankModelsByStrengths(models: MatchmakerModel[], gravity: StrengthWeight[], types: string[]): MatchmakerRankedModel[] {
  if (gravity.every(({ value }) => value === 0))
    return []
  const ranked = models
    .filter(({ type }) => types.includes(type))
    .map(model => ({ ...model, strengthScore: scoreOf(model, gravity) }))
    .sort((one, other) => other.strengthScore - one.strengthScore)
  const best = ranked[0]?.strengthScore || 1
  return ranked.map(model => ({ ...model, strengthScore: model.strengthScore / best * 100 }))
}
