/** The agents that do not know the protocol themselves. */
export type AdapterAgentId = 'claude' | 'codex'

/** The program through which such an agent is spoken with. */
export interface ACPAdapterRuntimeInfo {
  agentId: AdapterAgentId
  /** "ready": the newest one comes from npm. "fallback": the one that is kept here is used. */
  status: 'ready' | 'fallback' | 'unavailable'
  version?: string
  npmPackage: string
  /** Why npm cannot be used. */
  message?: string
  /** Node.js is missing or too old for it. */
  needsNode?: boolean
}

export interface ACPAdapterUpdateResult {
  updated: AdapterAgentId[]
  failed: { agentId: AdapterAgentId, message: string }[]
  /** So many open sessions have to end before the update. Nothing has been changed. */
  blockingSessionCount?: number
}
