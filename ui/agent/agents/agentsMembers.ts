import type { ACPConfigOption } from '#shared/agents/configOptions.ts'
import type { ACPAgentInfo } from '#shared/channels/agents.ts'

/** A session that an agent remembers by itself. */
export interface ACPSessionListItem { sessionId: string, cwd: string, title?: string, modelId?: string, updatedAt?: string }

/** What the program knows of the coding agents on this machine, for all splits. */
export interface AgentsMembers {
  readonly availableAgents: ACPAgentInfo[]
  readonly installedAgents: ACPAgentInfo[]
  readonly isDetectingAgents: boolean
  detectAgents: (options?: { forceRefresh?: boolean }) => Promise<void>

  /** Folders of the user's in which agents have worked, the last one first. */
  readonly recentFolders: string[]
  forgetRecentFolder: (path: string) => void

  /** Asks the agent once what it offers, and keeps the answer for the next start of the program. */
  prefetchAgentModels: (agentId: string, workspacePath?: string) => Promise<void>
  isPrefetchingAgentModels: (agentId: string) => boolean
  getPrefetchErrorForAgent: (agentId: string) => string | null
  getCachedConfigOptionsForAgent: (agentId: string) => ACPConfigOption[]

  readonly sessionListByAgentId: Record<string, ACPSessionListItem[]>
  readonly sessionListHasMoreByAgentId: Record<string, boolean>
  isLoadingSessions: (agentId: string) => boolean
  listSessions: (request: { agentId: string, cwd: string, append?: boolean, force?: boolean }) => Promise<void>
}
