/** How an item is taken to another workspace. */
export const WORKSPACE_SYNC_OPTIONS = {
  COPY: { value: 'copy' },
  MOVE: { value: 'move' },
  SYNC: { value: 'sync' },
} as const
