export const WORKSPACE_FILES_IPC_CHANNELS = { LIST_FILES: 'workspaceFiles:listFiles' } as const

export interface WorkspaceFileEntry {
  fileName: string
  fullPath: string
  /** Below the workspace folder, with slashes on every system. */
  relativePath: string
  /** Absent for files. */
  isDirectory?: true
}

export interface WorkspaceFilesRequests {
  /** Files and folders that the folder's ignore rules leave over. */
  'workspaceFiles:listFiles': (request: { workspacePath: string, maxFiles?: number }) => WorkspaceFileEntry[]
}
