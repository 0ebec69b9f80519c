/** Files and databases of the workspaces, kept by the desktop process. */
export interface WorkspaceStorageRequests {}
