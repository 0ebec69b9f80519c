/** The agents whose subscriptions tell what is left of them. */
export const USAGE_AGENT_IDS = ['codex', 'gemini'] as const

export type UsageAgentId = typeof USAGE_AGENT_IDS[number]

export interface ProviderUsageWindow {
  label: 'Session' | 'Weekly' | 'Pro' | 'Flash'
  /** Whole percent that is used up. */
  utilization: number
  /** In ISO 8601. */
  resetsAt: string | null
  windowDurationMins: number | null
}

/** What is left of the subscription with which the user is signed in at a coding agent. */
export interface ProviderStatusResult {
  agentId: UsageAgentId
  account: { plan: string | null, email?: string, organizationName?: string }
  usageWindows: ProviderUsageWindow[]
  fetchedAt: number
  dashboardUrl: string
  statusPageUrl: string
}
