import type { WorkspaceGitLineSelection } from '#shared/git/workspaceGit.ts'
import { returnPrompts } from '../composer/returnPrompts.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'

/** A comment on changes as the agent gets it; without lines it concerns the whole file. */
function buildChangeRequest(path: string, comment: string, range?: WorkspaceGitLineSelection): string {
  const place = (line: number, side = range?.side) => `${side === 'deletions' ? 'removed ' : ''}line ${line}`
  const places = range && new Set([place(range.startLine), place(range.endLine, range.endSide)])
  const target = places ? `Target: ${[...places].join(' to ')}.` : 'Scope: entire file.'
  return [`Please apply this change request to \`${path}\`.`, target, `Comment: ${comment}`].join('\n')
}

/** A comment on changes goes out like any other prompt: while the agent works, it waits, and what cannot be sent stands in the composer. */
export async function sendChangeRequest(splitId: string, path: string, comment: string, range?: WorkspaceGitLineSelection): Promise<void> {
  const prompt = buildChangeRequest(path, comment, range)
  if (!await useAgentModeStore(splitId).sendPrompt({ prompt }))
    await returnPrompts(splitId, [{ prompt }])
}
