import type { KnowledgeStackRow } from '#ui/data/schema/schema.ts'

type Extras = KnowledgeStackRow['extras']

/** The next compose takes the note away with the rest of what is known of the paused one. */
export const withUsersPause = (extras: Extras): Extras => ({ ...extras, ks2ComposeResume: { ...extras?.ks2ComposeResume as object, isPausedByUser: true } })

export const isPausedByUser = ({ extras }: KnowledgeStackRow): boolean => (extras?.ks2ComposeResume as { isPausedByUser?: boolean } | undefined)?.isPausedByUser === true
