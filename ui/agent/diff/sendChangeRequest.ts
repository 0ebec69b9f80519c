import type { WorkspaceGitLineSelection } from '#shared/git/workspaceGit.ts'
import { beginningOf } from '#ui/core/texts/beginningOf.ts'
import { returnPrompts } from '../composer/returnPrompts.ts'
import { useAgentModeStore } from '../session/useAgentModeStore.ts'

/** The lines as they were shown. The file may have others at their numbers by the time the agent looks. */
export interface CommentedLines extends WorkspaceGitLineSelection { lines: string[] }

const MOST_LINES = 20
const LONGEST_LINE = 500

function quote(lines: string[]): string {
  const shown = lines.slice(0, MOST_LINES).map(line => beginningOf(line, LONGEST_LINE))
  return ['````', ...shown, ...lines.length > MOST_LINES ? ['…'] : [], '````'].join('\n')
}

/** A comment on changes as the agent gets it; without lines it concerns the whole file. */
function buildChangeRequest(path: string, comment: string, range?: CommentedLines): string {
  const place = (line: number, side = range?.side) => `${side === 'deletions' ? 'removed ' : ''}line ${line}`
  const places = range && new Set([place(range.startLine), place(range.endLine, range.endSide)])
  const target = places ? `Target: ${[...places].join(' to ')}.\n${quote(range!.lines)}` : 'Scope: entire file.'
  return [`Please apply this change request to \`${path}\`.`, target, `Comment: ${comment}`].join('\n')
}

/** A comment on changes goes out like any other prompt: while the agent works, it waits, and what cannot be sent stands in the composer. */
export async function sendChangeRequest(splitId: string, path: string, comment: string, range?: CommentedLines): Promise<void> {
  const prompt = buildChangeRequest(path, comment, range)
  if (!await useAgentModeStore(splitId).sendPrompt({ prompt }))
    await returnPrompts(splitId, [{ prompt }])
}
