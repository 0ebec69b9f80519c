import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'

type Extras = KnowledgeStackRow['extras']

/** The next compose takes the note away with the rest of what is known of the paused one. */
export const withUsersPause = (extras: Extras): Extras => ({ ...extras, ks2ComposeResume: { ...extras?.ks2ComposeResume as object, isPausedByUser: true } })

/** Whether the user has paused or aborted its last compose. */
export function isStoppedByUser({ extras }: KnowledgeStackRow): boolean {
  const resume = extras?.ks2ComposeResume as { isPausedByUser?: boolean, status?: string } | undefined
  return resume?.isPausedByUser === true || resume?.status === 'aborted'
}
