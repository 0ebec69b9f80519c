import type { LocalModelFitStatus } from './modelFit.ts'

/** A bolt runs fast, an hourglass takes its time, a processor does without the graphics card, a triangle does not fit. */
export const fitLooks: Record<LocalModelFitStatus, { icon: string, class: string }> = {
  'full-gpu': { icon: 'tabler:bolt', class: 'text-success' },
  'partial-gpu': { icon: 'tabler:hourglass', class: 'text-warning' },
  'cpu-possible': { icon: 'tabler:cpu', class: 'text-warning' },
  'too-large': { icon: 'tabler:alert-triangle', class: 'text-error' },
}
