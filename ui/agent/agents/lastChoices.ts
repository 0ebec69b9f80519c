import type { AgentModeSetup } from '../session/agentModeMembers.ts'
import { useLocalStorage } from '@vueuse/core'

const MOST_FOLDERS = 12

type AgentChoices = Pick<AgentModeSetup, 'modelId' | 'reasoning' | 'modeId'>

// They belong to the device: agents, their models and folders are the same in all workspaces.
export const recentFolders = useLocalStorage<string[]>('agentMode.recentFolders', [])
const lastAgentId = useLocalStorage('agentMode.lastAgentId', '')
const choicesByAgent = useLocalStorage<Record<string, AgentChoices>>('agentMode.choicesByAgent', {})

export const lastChoicesFor = (agentId: string): AgentChoices => ({ modelId: null, reasoning: null, modeId: null, ...choicesByAgent.value[agentId] })

/** The agent that worked last, if it is still there. */
export const chooseAgent = (installedIds: readonly string[]): string | null => installedIds.find(id => id === lastAgentId.value) ?? installedIds[0] ?? null

export function forgetRecentFolder(path: string): void {
  recentFolders.value = recentFolders.value.filter(folder => folder !== path)
}

export function rememberFolder(path: string): void {
  recentFolders.value = [path, ...recentFolders.value.filter(folder => folder !== path)].slice(0, MOST_FOLDERS)
}

/** New splits begin as the last one was set up. */
export function rememberChoices({ agentId, workspacePath, modelId, reasoning, modeId }: AgentModeSetup): void {
  if (agentId) {
    lastAgentId.value = agentId
    choicesByAgent.value = { ...choicesByAgent.value, [agentId]: { modelId, reasoning, modeId } }
  }
  if (workspacePath)
    rememberFolder(workspacePath)
}
