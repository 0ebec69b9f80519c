import { addressOf } from '../addresses.ts'

/** The same skill of a repository has the same key wherever it is listed or installed. */
export const buildRepoSkillId = (repoId: string, repoPath: string): string => `${repoId}:${repoPath}`

interface RepoFile {
  repoOwner: string
  repoName: string
  defaultBranch: string
  /** In the repository. Empty parts do not count. */
  path: string
}

/** The address of the file's plain content. */
export function buildRawGitHubUrl({ repoOwner, repoName, defaultBranch, path }: RepoFile): string {
  const parts = [repoOwner, repoName, defaultBranch, ...path.split('/').filter(Boolean)]
  return `${addressOf('gitHubFiles')}/${parts.map(encodeURIComponent).join('/')}`
}
