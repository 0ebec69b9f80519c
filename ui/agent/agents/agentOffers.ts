import type { ACPAgentId } from '#shared/agents/agentIds.ts'
import type { ACPConfigOption } from '#shared/agents/configOptions.ts'
import type { ACPAvailableCommand } from '#shared/agents/sessionEvents.ts'
import type { ACPSessionMode } from '#shared/agents/sessionModes.ts'
import type { ACPSessionOffer } from '#shared/channels/agents.ts'
import { useLocalStorage } from '@vueuse/core'
import { reactive } from 'vue'
import { mapToAgentMode } from '#shared/agents/sessionModes.ts'
import { withoutOwnWorktree } from '#shared/git/ownWorktree.ts'
import { findLocalProvider } from './localAgentProviders.ts'
import { AgentRequestError, requestAgents } from './requestAgents.ts'

interface KeptOffer {
  configOptions: ACPConfigOption[]
  modes: ACPSessionMode[]
  /** The mode in which a session begins when none is chosen. */
  firstModeId?: string | null
  /** Many commands belong to a project. The folder that was used last comes last. */
  commandsByFolder: Record<string, ACPAvailableCommand[]>
}

/** Some agents send half a megabyte of commands; the browser's storage is small. */
const MOST_COMMANDS = 200
const LONGEST_DESCRIPTION = 200
const MOST_FOLDERS = 5

const offers = useLocalStorage<Record<string, KeptOffer>>('agentMode.offers', {})
const errors = reactive<Record<string, string>>({})
const running = reactive(new Map<string, string>())
const answers = new Map<string, Promise<void>>()

function shorten(command: ACPAvailableCommand): ACPAvailableCommand {
  return {
    ...command,
    ...command.description && { description: command.description.slice(0, LONGEST_DESCRIPTION) },
  }
}

/** Earlier versions kept one list for all folders, which is left out. */
const commandsByFolder = (agentId: string): KeptOffer['commandsByFolder'] => offers.value[agentId]?.commandsByFolder ?? {}

/** What an agent offers is shown before its next session begins. */
export function keepOffer(
  agentId: string,
  { configOptions, modeState, availableCommands }: Omit<ACPSessionOffer, 'promptCapabilities'>,
  workspacePath = '',
  firstModeId = offers.value[agentId]?.firstModeId,
): void {
  const folder = withoutOwnWorktree(workspacePath)
  const { [folder]: _, ...others } = commandsByFolder(agentId)
  const commands = availableCommands.slice(0, MOST_COMMANDS).map(shorten)
  offers.value = {
    ...offers.value,
    [agentId]: {
      configOptions,
      modes: modeState.availableModes,
      firstModeId,
      // Agents often list their commands a moment after the session begins.
      commandsByFolder: commands.length > 0
        ? Object.fromEntries([...Object.entries(others), [folder, commands]].slice(-MOST_FOLDERS))
        : commandsByFolder(agentId),
    },
  }
}

export const configOptionsOf = (agentId: string): ACPConfigOption[] => offers.value[agentId]?.configOptions ?? []
export const modesOf = (agentId: string): ACPSessionMode[] => offers.value[agentId]?.modes ?? []
/** A mode that was chosen once counts as long as the agent offers it, or nobody knows yet what it offers. */
export function offeredMode(agentId: string, modeId: string | null): string | null {
  return modesOf(agentId).length === 0 || mapToAgentMode(modesOf(agentId), modeId ?? '') !== null ? modeId : null
}
export const firstModeOf = (agentId: string): string | null => offers.value[agentId]?.firstModeId ?? null
/** In a folder whose commands nobody knows yet, those of the last one. */
export function commandsOf(agentId: string, workspacePath: string | null): ACPAvailableCommand[] {
  const known = commandsByFolder(agentId)
  return known[withoutOwnWorktree(workspacePath ?? '')] ?? Object.values(known).at(-1) ?? []
}
export const offerErrorOf = (agentId: string): string | null => errors[agentId] ?? null
export const isReadingOffer = (agentId: string): boolean => [...running.values()].includes(agentId)

async function readOffer(key: string, agentId: string, workspacePath: string | undefined): Promise<void> {
  running.set(key, agentId)
  try {
    const offer = await requestAgents('agents:readOffer', {
      agentId: agentId as ACPAgentId,
      ...workspacePath && { workspacePath },
      ...findLocalProvider(agentId),
    })
    keepOffer(agentId, offer, workspacePath, offer.modeState.currentModeId)
    delete errors[agentId]
  }
  catch (error) {
    answers.delete(key)
    // Status 499: the user has stopped a prompt that waited for the same start.
    if (!(error instanceof AgentRequestError && error.status === 499))
      errors[agentId] = (error as Error).message
  }
  finally {
    running.delete(key)
  }
}

/** Once in a run of the program for each folder. A session that begins soon afterwards starts faster. */
export function prefetchOffer(agentId: string, workspacePath?: string): Promise<void> {
  const key = JSON.stringify([agentId, workspacePath ?? ''])
  const answer = answers.get(key) ?? readOffer(key, agentId, workspacePath)
  answers.set(key, answer)
  return answer
}
