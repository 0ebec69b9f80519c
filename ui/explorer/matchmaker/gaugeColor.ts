/** The colour of a score, from the worst tenth to the best. Only names that are written in full get into the styles. */
const BANDS = [
  '--color-red-600',
  '--color-red-400',
  '--color-orange-600',
  '--color-orange-400',
  '--color-amber-400',
  '--color-amber-600',
  '--color-teal-400',
  '--color-teal-600',
  '--color-green-400',
  '--color-green-600',
]

export const gaugeColor = (score: number): string => `var(${BANDS[Math.max(0, Math.ceil(score / 10) - 1)] ?? BANDS.at(-1)})`
