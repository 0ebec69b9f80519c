import type { KnowledgeStackExportMetadata } from '#shared/channels/knowledgeArchives.ts'
import { answerOf } from './room.ts'

/** What the members of a team can give each other. */
export type SharedItem = { id: string, name: string } & (
  /** As it would be exported, without the secrets that stay behind. */
  | { kind: 'tool' | 'toolset' | 'liveContext', document: unknown }
  /** What its archive says of it. */
  | { kind: 'knowledgeStack' | 'knowledgeStackFolder', describe: (workspaceSlug: string) => Promise<KnowledgeStackExportMetadata> }
)

export interface TeamSharing {
  /** Whether the user is signed in and belongs to a team. Menus ask each time they open. */
  isOffered: () => boolean
  /** Begins to share it, and tells what came of it. */
  share: (item: SharedItem) => unknown
}

declare module './room.ts' {
  interface Answers { teamSharing: () => TeamSharing }
}

/** Nothing while there is no team to share with. */
export function findTeamSharing(): TeamSharing | undefined {
  const sharing = answerOf('teamSharing')?.()
  return sharing?.isOffered() ? sharing : undefined
}
