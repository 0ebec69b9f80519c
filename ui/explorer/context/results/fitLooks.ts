import type { FitStatus } from '../computeMemoryFit.ts'

/** The texts under `fit` name them. */
export const fitLooks: Record<FitStatus, { icon: string, textClass: string }> = {
  'no-model': { icon: 'tabler:circle-dashed', textClass: 'text-muted' },
  'comfortable': { icon: 'tabler:circle-check', textClass: 'text-success' },
  'tight': { icon: 'tabler:alert-triangle', textClass: 'text-warning' },
  'no-fit': { icon: 'tabler:circle-x', textClass: 'text-error' },
}
