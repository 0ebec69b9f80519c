const SHOWN = 5

export interface ModelDay { date: Date, modelId: string, totalTokens: number }

/** For each day the tokens of its five busiest models, by their ids, and those of all others together. */
export function topModels(rows: ModelDay[]): { days: Date[], series: { modelId: string, values: number[] }[], others: number[] } {
  const days = [...Map.groupBy(rows, ({ date }) => date.getTime()).values()]
  const series = new Map<string, number[]>()
  const others = days.map((models, day) => {
    const sorted = models.toSorted((one, other) => other.totalTokens - one.totalTokens)
    for (const { modelId, totalTokens } of sorted.slice(0, SHOWN)) {
      if (!series.has(modelId))
        series.set(modelId, days.map(() => 0))
      series.get(modelId)![day] = totalTokens
    }
    return sorted.slice(SHOWN).reduce((sum, { totalTokens }) => sum + totalTokens, 0)
  })
  return { days: days.map(([first]) => first!.date), series: [...series].map(([modelId, values]) => ({ modelId, values })), others }
}
