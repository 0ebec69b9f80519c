import { getActiveWorkspaceDbHandle } from '../database/workspaceDb.ts'

/** What the page knows of one workspace's passphrase lock; kept in memory only. */
export interface WorkspaceLockState<Meta = unknown> {
  /** Held while the workspace is unlocked. */
  key?: CryptoKey
  isUnlocked: boolean
  isConfigured: boolean
  meta?: Meta
}

const states = new Map<string, WorkspaceLockState>()

/** Names the workspace by its database, so that the key of one never serves another. */
const activeWorkspace = (): string => getActiveWorkspaceDbHandle().dbPath

export function getWorkspaceLockState(workspace = activeWorkspace()): WorkspaceLockState {
  const state = states.get(workspace) ?? { isUnlocked: false, isConfigured: false }
  states.set(workspace, state)
  return state
}

export function rememberWorkspaceKey(key: CryptoKey, meta: unknown, workspace = activeWorkspace()): void {
  states.set(workspace, { key, meta, isUnlocked: true, isConfigured: true })
}

export function forgetWorkspaceLockState(workspace = activeWorkspace()): void {
  states.delete(workspace)
}

/** A renamed workspace keeps its key; the next one under the old name must not find it. */
export function moveWorkspaceLockState(workspace: string, newWorkspace: string): void {
  const state = states.get(workspace)
  states.delete(workspace)
  if (state)
    states.set(newWorkspace, state)
}
