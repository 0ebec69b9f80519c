import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { AttachmentReference } from '#ui/data/schema/selections.ts'
import { isHiddenMessage } from '#ui/chat/messages/useShownMessages.ts'
import { ASSISTANT_ROLE, USER_ROLE } from '#ui/core/conversations/messageRoles.ts'
import { textOfMessage } from '#ui/data/conversations/messageContent.ts'

const MOST_CHARACTERS = 60_000
const SPEAKERS: Record<string, string> = { [USER_ROLE]: 'User', [ASSISTANT_ROLE]: 'Agent' }

/** What was said while the agent was not there; of a long conversation only the end. */
export function tellEarlier(lineage: readonly MessageNode[]): string | undefined {
  const said = lineage.flatMap((node) => {
    const text = SPEAKERS[node.role] && !isHiddenMessage(node) ? textOfMessage(node).trim() : ''
    return text ? [`${SPEAKERS[node.role]}: ${text}`] : []
  }).join('\n\n')
  if (!said)
    return undefined
  const end = said.slice(-MOST_CHARACTERS)
  return `<earlier_conversation>\nThis was said while you were not there:\n\n${end === said ? said : end.slice(end.indexOf('\n') + 1)}\n</earlier_conversation>`
}

/** The files that the user has given to an agent here. Prompts of an imported chat, which may hold anything, have no folder and are left out. */
export function filesOfPrompts(lineage: readonly MessageNode[]): AttachmentReference[] {
  const prompts = lineage.filter(({ role, extras }) => role === USER_ROLE && extras?.agentModeWorkspacePath !== undefined)
  return prompts.flatMap(({ attachments }) => attachments?.filter(({ isSelected }) => isSelected !== false) ?? [])
}
