/*
 * Offers the agents found on this machine, along with their model offers, recent folders and
 * session lists, as one store. Detection loads the local model servers, passes the enabled ones to
 * the agent request and keeps the answer in local storage, so the next run starts with it. A
 * single shared promise stands for the running detection, and a change to the enabled servers
 * triggers another.
 */
import type { ACPAgentInfo } from '#shared/channels/agents.ts'
import type { AgentsMembers } from './agentsMembers.ts'
import { useLocalStorage } from '@vueuse/core'
import { defineStore } from 'pinia'
import { computed, shallowRef, watch } from 'vue'
import { isRunningAsApp } from '#ui/core/desktop.ts'
import { logError } from '#ui/core/log/log.ts'
import { configOptionsOf, isReadingOffer, offerErrorOf, prefetchOffer } from './agentOffers.ts'
import { forgetRecentFolder, recentFolders } from './lastChoices.ts'
import { useLocalAgentProvidersStore } from './localAgentProviders.ts'
import { requestAgents } from './requestAgents.ts'
import { createSessionLists } from './sessionLists.ts'

const useStore = defineStore('agents', () => {
  /** The agents of the last run, until they are found anew, which takes seconds. */
  const availableAgents = useLocalStorage<ACPAgentInfo[]>('agentMode.agents', [], { shallow: true })
  const localProviders = useLocalAgentProvidersStore()
  const { lists, listSessions, isLoadingSessions } = createSessionLists()
  const detection = shallowRef<Promise<void>>()
  // Stored agents do not count as detected: this turns true only after a detection in this run has
  // succeeded.
  let isDetected = false

  // Never rejects: a failure is logged, the earlier agents stay, and after a failed first
  // detection the next call tries again.
  async function detect(forceRefresh: boolean): Promise<void> {
    try {
      if (!isDetected || forceRefresh)
        await localProviders.load()
      availableAgents.value = await requestAgents('agents:detect', { forceRefresh, localProviders: localProviders.enabledProviders })
      isDetected = true
    }
    catch (error) {
      logError('[agentMode] Failed to detect agents', error)
    }
  }

  async function detectAgents({ forceRefresh = false } = {}): Promise<void> {
    // Programs are looked for once, model servers each time: one may have been started since.
    if (!isRunningAsApp || (isDetected && !forceRefresh && localProviders.enabledProviders.length === 0))
      return
    // Calls during a detection join it, whatever their own `forceRefresh` says. Clearing the
    // promise at the end lets the next call start anew.
    await (detection.value ??= detect(forceRefresh).finally(() => detection.value = undefined))
  }

  // A server that is saved, or starts, becomes an agent.
  watch(() => JSON.stringify(localProviders.enabledProviders), async () => {
    // Joining the running detection would lose the forced refresh, and it may have been sent the
    // old servers, so it has to end first.
    await detection.value
    if (isDetected)
      await detectAgents({ forceRefresh: true })
  })

  return {
    availableAgents: computed(() => availableAgents.value),
    installedAgents: computed(() => availableAgents.value.filter(({ isInstalled }) => isInstalled)),
    isDetectingAgents: computed(() => detection.value !== undefined),
    detectAgents,
    recentFolders,
    forgetRecentFolder,
    prefetchAgentModels: prefetchOffer,
    isPrefetchingAgentModels: isReadingOffer,
    getPrefetchErrorForAgent: offerErrorOf,
    getCachedConfigOptionsForAgent: configOptionsOf,
    sessionListByAgentId: computed(() => Object.fromEntries(Object.entries(lists).map(([agentId, { sessions }]) => [agentId, sessions]))),
    sessionListHasMoreByAgentId: computed(() => Object.fromEntries(Object.entries(lists).map(([agentId, { nextCursor }]) => [agentId, nextCursor !== null]))),
    isLoadingSessions,
    listSessions,
  }
})

/** What the program knows of the coding agents on this machine. */
export const useAgentsStore: () => AgentsMembers = useStore
