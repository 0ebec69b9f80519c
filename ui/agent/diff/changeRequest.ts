import type { WorkspaceGitLineSelection } from '#shared/git/workspaceGit.ts'

/** A comment on changes as the agent gets it; without lines it concerns the whole file. */
export function buildChangeRequest(path: string, comment: string, range?: WorkspaceGitLineSelection): string {
  const place = (line: number, side = range?.side) => `${side === 'deletions' ? 'removed ' : ''}line ${line}`
  const target = !range
    ? 'Scope: entire file.'
    : range.startLine === range.endLine
      ? `Target: ${place(range.startLine)}.`
      : `Target: ${place(range.startLine)} to ${place(range.endLine, range.endSide)}.`
  return [`Please apply this change request to \`${path}\`.`, target, `Comment: ${comment}`].join('\n')
}
