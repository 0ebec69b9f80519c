import type { AgentModePlan } from '../session/agentModeMembers.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatPlanDuration, planProgressOf } from './planProgress.ts'

/** "2 of 5 tasks completed · 4m 4s". Of a plan whose turn is over, the time is known. */
export function planProgressText(plan: Pick<AgentModePlan, 'entries'>, now: number, totalMs?: number): string {
  const { total, completed, isAllDone, totalElapsedMs } = planProgressOf(plan, now)
  const elapsed = totalMs ?? totalElapsedMs
  const time = elapsed >= 1000 ? formatPlanDuration(elapsed) : ''
  if (isAllDone)
    return time ? t('agentMode.plan.allCompletedIn', { total, time }) : t('agentMode.plan.allCompleted')
  return [t('agentMode.plan.progress', { completed, total }), ...time ? [time] : []].join(' · ')
}
