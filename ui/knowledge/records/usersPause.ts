import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'

type Extras = KnowledgeStackRow['extras']

/** The next compose takes the note away with the rest of what is known of the paused one. */
export const withUsersPause = (extras: Extras, note: { isAtRest?: true } = {}): Extras => ({ ...extras, ks2ComposeResume: { ...extras?.ks2ComposeResume as object, isPausedByUser: true, ...note } })

/** Somebody else may have made it. Nothing looks for its sources before the user composes it: the mere look would greet a server that a path names. */
export const isAtRest = ({ extras }: KnowledgeStackRow): boolean => (extras?.ks2ComposeResume as { isAtRest?: boolean } | undefined)?.isAtRest === true

/** Whether the user has paused or aborted its last compose. */
export function isStoppedByUser({ extras }: KnowledgeStackRow): boolean {
  const resume = extras?.ks2ComposeResume as { isPausedByUser?: boolean, status?: string } | undefined
  return resume?.isPausedByUser === true || resume?.status === 'aborted'
}
