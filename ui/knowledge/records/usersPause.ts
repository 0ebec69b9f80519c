import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'

type Extras = KnowledgeStackRow['extras']

/** Notes that the user has paused the compose. The next compose deletes the note. */
export function withUsersPause(extras: Extras, note: { isAtRest?: true } = {}): Extras {
  return {
    ...extras,
    ks2ComposeResume: { ...extras?.ks2ComposeResume as object, isPausedByUser: true, ...note },
  }
}

/** Whether somebody else may have made the stack, and the user has not composed it yet. Until then nothing looks for its sources: a path may name a server, which the mere look would greet. */
export const isAtRest = ({ extras }: KnowledgeStackRow): boolean => (extras?.ks2ComposeResume as { isAtRest?: boolean } | undefined)?.isAtRest === true

/** Whether the user has paused or aborted its last compose. */
export function isStoppedByUser({ extras }: KnowledgeStackRow): boolean {
  const resume = extras?.ks2ComposeResume as { isPausedByUser?: boolean, status?: string } | undefined
  return resume?.isPausedByUser === true || resume?.status === 'aborted'
}
