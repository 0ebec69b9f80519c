/*
 * Keeps one reactive entry per agent with its last usage, a fetching flag and an error. A fetch
 * fills the entry in place, so whoever reads it through usageOf sees each step.
 */
import type { ProviderStatusResult, UsageAgentId } from '#shared/agents/accountUsage.ts'
import { defineStore } from 'pinia'
import { reactive } from 'vue'
import { USAGE_AGENT_IDS } from '#shared/agents/accountUsage.ts'
import { t } from '#ui/core/i18n/i18n.ts'

/**
 * Counted from the fetchedAt in the answer, not from when it arrived.
 */
const FRESH_FOR_MS = 5 * 60_000

export interface AccountUsage { status?: ProviderStatusResult, isFetching: boolean, error?: string }

/** The service is overloaded or down: its last numbers still hold. */
const isPassing = (status: number) => status === 429 || status >= 500

const hasAccountUsage = (agentId: string): agentId is UsageAgentId => (USAGE_AGENT_IDS as readonly string[]).includes(agentId)

/** What is left of the subscriptions with which the user is signed in at coding agents. */
export const useAccountUsageStore = defineStore('agentAccountUsage', () => {
  const byAgent = reactive<Partial<Record<string, AccountUsage>>>({})

  async function fetchUsage(agentId: string, { force = false } = {}): Promise<void> {
    byAgent[agentId] ??= { isFetching: false }
    // Read back from the reactive object, so that later writes to it are noticed; the plain object
    // would change silently.
    const known = byAgent[agentId]
    const isFresh = known.status !== undefined && Date.now() - known.status.fetchedAt < FRESH_FOR_MS
    if (!globalThis.desktopApi || !hasAccountUsage(agentId) || known.isFetching || (isFresh && !force))
      return
    // Nothing is awaited between the check and this flag, so a second call meanwhile returns, even
    // with force.
    Object.assign(known, { isFetching: true, error: undefined })
    try {
      // On a 429 or 5xx without windows, a known status keeps its numbers and takes only the new
      // fetchedAt, so it counts as fresh for another five minutes.
      const { status, data, message } = await globalThis.desktopApi.sendAndReceive('agents:fetchProviderStatus', { agentId })
      if (data)
        known.status = known.status && isPassing(status) && data.usageWindows.length === 0 ? { ...known.status, fetchedAt: data.fetchedAt } : data
      if (status !== 200)
        known.error = message ?? t('agentMode.usage.failed')
    }
    catch (error) {
      known.error = (error as Error).message
    }
    // Reached after success and failure alike; otherwise the agent could not be fetched again.
    known.isFetching = false
  }

  return { fetchUsage, usageOf: (agentId: string | null) => byAgent[agentId ?? ''] }
})
