/*
 * Counts a plan's steps by status, works out the share done and the time taken, and puts durations
 * into words. Nothing is kept between calls: the figures come from the entries and from `now`, so
 * a caller that passes a later `now` sees the time of an unfinished plan grow.
 */
import type { AgentModePlan } from '../session/agentModeMembers.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatDurationSeconds } from '#ui/kit/format/dateTime.ts'

export interface AgentModePlanProgress {
  total: number
  completed: number
  inProgress: number
  /**
   * The rest after the other two counts, so an entry with any other status lands here and the
   * three add up to `total`.
   */
  pending: number
  /** The share of completed steps. */
  percentage: number
  isAllDone: boolean
  totalElapsedMs: number
}

/** How far a plan is. */
export function planProgressOf(plan: Pick<AgentModePlan, 'entries'> | null | undefined, now = Date.now()): AgentModePlanProgress {
  const entries = plan?.entries ?? []
  const count = (status: string) => entries.filter(entry => entry.status === status).length
  const total = entries.length
  const completed = count('completed')
  const inProgress = count('in_progress')
  const isAllDone = total > 0 && completed === total
  const starts = entries.flatMap(({ startedAt }) => startedAt ?? [])
  const ends = entries.flatMap(({ completedAt }) => completedAt ?? [])
  // The time stands still at the latest end only when all steps are completed; until then, or if
  // no end was noted, it runs to `now`.
  const end = isAllDone && ends.length > 0 ? Math.max(...ends) : now
  return {
    total,
    completed,
    inProgress,
    pending: total - completed - inProgress,
    percentage: total ? Math.round(completed / total * 100) : 0,
    isAllDone,
    totalElapsedMs: starts.length > 0 ? Math.max(0, end - Math.min(...starts)) : 0,
  }
}

/** "59s", "2m 5s", "1h 2m". */
export function formatPlanDuration(milliseconds: number): string {
  // Each unit is rounded down: 3,725,000 ms are 3725 seconds or 62 minutes, which gives 1 hour and
  // 2 minutes without the seconds.
  const seconds = Math.floor(milliseconds / 1000)
  const minutes = Math.floor(seconds / 60)
  if (minutes >= 60)
    return t('reasoning.hoursAndMinutes', { hours: Math.floor(minutes / 60), minutes: minutes % 60 })
  return minutes > 0 ? t('reasoning.minutesAndSeconds', { minutes, seconds: seconds % 60 }) : formatDurationSeconds(seconds)
}
