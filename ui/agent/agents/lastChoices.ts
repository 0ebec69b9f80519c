import type { ACPAgentInfo } from '#shared/channels/agents.ts'
import type { AgentModeSetup } from '../session/agentModeMembers.ts'
import { useLocalStorage } from '@vueuse/core'
import { isLocalAgentId } from '#shared/agents/agentIds.ts'
import { withoutOwnWorktree } from '#shared/git/ownWorktree.ts'
import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'

const MOST_FOLDERS = 12

/** No list names a worktree of the program's: it belongs to its repository. */
const putFirst = (folders: readonly string[], path: string) => [...new Set([withoutOwnWorktree(path), ...folders])]

/** The folders that the menu offers, the last one first. */
export const recentFolders = useLocalStorage<string[]>('agentMode.recentFolders', [])
// Older versions also stored worktrees.
recentFolders.value = [...new Set(recentFolders.value.map(withoutOwnWorktree))]
/** All folders in which the user lets agents work. */
export const trustedFolders = useLocalStorage<string[]>('agentMode.trustedFolders', [...recentFolders.value])

// Agents and their models are the same in all workspaces.
const lastAgentId = useLocalStorage('agentMode.lastAgentId', '')
const choicesByAgent = useLocalStorage<Record<string, Pick<AgentModeSetup, 'modelId' | 'reasoning'>>>('agentMode.choicesByAgent', {})

// Folders and modes are chosen for each workspace anew: these go by the workspace's id.
const lastFolders = useLocalStorage<Record<string, string>>('agentMode.lastFolders', {})
const lastModes = useLocalStorage<Record<string, Record<string, string | null>>>('agentMode.lastModes', {})
const workspaceId = () => useWorkspacesStore().activeWorkspace?.id ?? ''

export function lastChoicesFor(agentId: string): Pick<AgentModeSetup, 'modelId' | 'reasoning' | 'modeId'> {
  const { modelId = null, reasoning = null } = choicesByAgent.value[agentId] ?? {}
  return { modelId, reasoning, modeId: lastModes.value[workspaceId()]?.[agentId] ?? null }
}

/** Where new splits begin, as long as the user trusts the folder. */
export function lastFolder(): string | null {
  const folder = lastFolders.value[workspaceId()]
  return folder !== undefined && trustedFolders.value.includes(folder) ? folder : null
}

/** A model server of the user's keeps its place while it does not answer: what is meant for it must reach no other agent. */
export const keepsItsPlace = ({ id, isInstalled }: ACPAgentInfo): boolean => isInstalled || isLocalAgentId(id)

/** The agent that worked last, if it is still there. */
export function chooseAgent(agents: readonly ACPAgentInfo[]): string | null {
  const chosen = agents.find(agent => agent.id === lastAgentId.value && keepsItsPlace(agent)) ?? agents.find(({ isInstalled }) => isInstalled)
  return chosen?.id ?? null
}

export function forgetRecentFolder(path: string): void {
  for (const folders of [recentFolders, trustedFolders])
    folders.value = folders.value.filter(folder => folder !== path)
}

/** Trusts a folder, and offers it in the menu. */
export function rememberFolder(path: string): void {
  recentFolders.value = putFirst(recentFolders.value, path).slice(0, MOST_FOLDERS)
  trustedFolders.value = putFirst(trustedFolders.value, path)
}

/** New splits begin as the last one was set up, but in the last mode that the user has chosen: the agent may have gone into another one by itself. */
export function rememberChoices({ agentId, workspacePath, modelId, reasoning }: Omit<AgentModeSetup, 'modeId'>, chosenMode?: string | null): void {
  const id = workspaceId()
  if (agentId) {
    lastAgentId.value = agentId
    choicesByAgent.value = { ...choicesByAgent.value, [agentId]: { modelId, reasoning } }
    if (chosenMode !== undefined)
      lastModes.value = { ...lastModes.value, [id]: { ...lastModes.value[id], [agentId]: chosenMode } }
  }
  if (workspacePath)
    lastFolders.value = { ...lastFolders.value, [id]: withoutOwnWorktree(workspacePath) }
}

export function forgetWorkspaces(ids: readonly string[]): void {
  const isLeft = ([id]: [string, unknown]) => !ids.includes(id)
  lastFolders.value = Object.fromEntries(Object.entries(lastFolders.value).filter(isLeft))
  lastModes.value = Object.fromEntries(Object.entries(lastModes.value).filter(isLeft))
}
