import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'

const MINUTE = 60_000

/** How long after a change of its sources a stack is composed by itself; null: only when the user does it. */
export const WATCH_COMPOSE_DELAYS = {
  immediate: 5000,
  every15Minutes: 15 * MINUTE,
  hourly: 60 * MINUTE,
  every6Hours: 6 * 60 * MINUTE,
  daily: 24 * 60 * MINUTE,
  manual: null,
} as const

/** So long a followed file may be missing: exports and builds delete theirs before they write them anew. */
export const FILE_RETURN_DELAY = 5000

/** What a build or a copy writes into a folder is looked at once: each look lists the whole folder. */
export const FOLDER_LOOK = { delay: 1000, maxWait: 30_000 }

/** The first look at a stack's sources holds up other stacks for no longer than this: a drive may be away and not answer at all. */
export const FIRST_LOOK_MS = 10_000

export type WatchComposeSchedule = keyof typeof WATCH_COMPOSE_DELAYS

export function scheduleOf({ composeSettings }: KnowledgeStackRow): WatchComposeSchedule {
  const chosen = composeSettings?.advanced?.watchComposeSchedule
  return typeof chosen === 'string' && chosen in WATCH_COMPOSE_DELAYS ? chosen as WatchComposeSchedule : 'immediate'
}
