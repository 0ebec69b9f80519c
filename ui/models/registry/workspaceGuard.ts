import { useWorkspacesStore } from '#ui/data/workspaces/workspacesStore.ts'

export class WorkspaceChangedError extends Error {
  override name = 'WorkspaceChangedError'

  constructor(operation: string) {
    super(`The active workspace changed while Vorn Halyx was ${operation}.`)
  }
}

export interface WorkspaceGuard {
  workspaceId: string
  isCurrent: () => boolean
  /** Throws once another workspace is open; `operation` ends the sentence "… while Vorn Halyx was". */
  assertCurrent: (operation: string) => void
}

/** Remembers which workspace is open now; nothing while none is, or while it changes. */
export function guardWorkspace(): WorkspaceGuard | undefined {
  const workspaces = useWorkspacesStore()
  const context = workspaces.captureWorkspaceDbContext()
  if (!context)
    return undefined
  const isCurrent = () => workspaces.isWorkspaceDbContextCurrent(context)
  return {
    workspaceId: context.workspaceId,
    isCurrent,
    assertCurrent(operation) {
      if (!isCurrent())
        throw new WorkspaceChangedError(operation)
    },
  }
}
