import type { QueuedStep, QueueState } from './queueState.ts'
import { logInfo, logWarn } from '#ui/core/log/log.ts'
import { plainLabel } from '../../steps/labels.ts'

function skipSteps(doomed: QueuedStep[]): void {
  doomed.forEach(step => (step.status = 'skipped'))
  logInfo(`Skipped ${doomed.length} entries`)
}

/** Leaves out the next steps that still wait. An empty field means one step. */
export function skipNext(queue: QueueState, from: QueuedStep, count: number): void {
  skipSteps(queue.waitingAfter(from).slice(0, count || 1))
}

/** Leaves out what still waits before the step with a label. Leads forward only. */
export function jumpToLabel({ steps }: QueueState, from: QueuedStep, label?: string): void {
  const start = steps.value.indexOf(from) + 1
  const wanted = plainLabel(label)
  const target = wanted ? steps.value.findIndex(({ entry }, index) => index >= start && plainLabel(entry.label) === wanted) : -1
  if (target < 0)
    logWarn(label ? `Label '${label}' not found in queue` : 'No gotoLabel specified for gotoLabel action')
  else
    skipSteps(steps.value.slice(start, target).filter(({ status }) => status === 'waiting'))
}
