import type { AgentModePlan } from '../session/agentModeMembers.ts'

/** A plan as a list that one can tick off elsewhere. */
export function planToMarkdown({ entries }: Pick<AgentModePlan, 'entries'>): string {
  if (entries.length === 0)
    return ''
  const lines = entries.map(({ content, status, priority }) =>
    `- [${status === 'completed' ? 'x' : ' '}] ${content}${status === 'in_progress' ? ' _(in progress)_' : ''}${priority ? ` (${priority})` : ''}`)
  return `# Plan\n\n${lines.join('\n')}\n`
}
