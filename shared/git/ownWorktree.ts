/** A worktree that the program has made for an agent, within the repository. */
const OWN_WORKTREE = /[\\/]\.vorn[\\/]worktrees[\\/][^\\/]+/

/** The same folder in the repository's main working tree. */
export const withoutOwnWorktree = (path: string): string => path.replace(OWN_WORKTREE, '')
