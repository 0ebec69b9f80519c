/** The colour of a score, from the worst tenth to the best. */
const BANDS = ['red-600', 'red-400', 'orange-600', 'orange-400', 'amber-400', 'amber-600', 'teal-400', 'teal-600', 'green-400', 'green-600']

export const gaugeColor = (score: number): string => `var(--color-${BANDS[Math.max(0, Math.ceil(score / 10) - 1)] ?? BANDS.at(-1)})`
