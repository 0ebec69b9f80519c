import type { KnowledgeStackExportMetadata } from '#shared/channels/knowledgeArchives.ts'
import { answerOf } from '#ui/core/room.ts'

/** What the members of a team can give each other. */
export type SharedItem = { id: string, name: string } & (
  /** `document`: the item as it would be exported, without the secrets that stay behind. */
  | { kind: 'tool' | 'toolset' | 'liveContext', document: unknown }
  /** `describe` answers what the item's archive says of it. */
  | { kind: 'knowledgeStack' | 'knowledgeStackFolder', describe: (workspaceSlug: string) => Promise<KnowledgeStackExportMetadata> }
)

export interface TeamSharing {
  teamName: string
  /** Tells the user how sharing went, and answers whether the team has the item now. */
  share: (item: SharedItem) => Promise<boolean>
}

declare module '#ui/core/room.ts' {
  interface Answers {
    /** Nothing for who is signed out or belongs to no team. Menus ask each time they open. */
    teamSharing: () => TeamSharing | undefined
  }
}

/** Nothing while there is no team to share with. */
export const findTeamSharing = (): TeamSharing | undefined => answerOf('teamSharing')?.()
