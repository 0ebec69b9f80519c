import type { MessageNode } from '#ui/chat/tree/messageNode.ts'
import type { AgentModeMessageData } from './turnEvents.ts'
import { supportsCheckpoints } from '#shared/agents/agentIds.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { updateConversationTextMessage } from '#ui/data/conversations/messages.ts'
import { requestAgents } from '../agents/requestAgents.ts'
import { dataOfReply } from './storedTurn.ts'

/** Keeps a copy of the session after a reply, without which the user could not go back to it. */
export async function keepCheckpoint(sessionId: string, findReply: () => MessageNode): Promise<void> {
  const data = dataOfReply(findReply())
  if (!data?.agentId || !supportsCheckpoints(data.agentId))
    return
  try {
    const { checkpointId } = await requestAgents('agents:createCheckpoint', { sessionId })
    // The tree may have been built anew meanwhile.
    const reply = findReply()
    const agentModeData: AgentModeMessageData = { ...dataOfReply(reply)!, checkpoint: { provider: data.agentId, id: checkpointId, sessionId, tag: null } }
    reply.extras = { ...reply.extras, agentModeData }
    await updateConversationTextMessage(reply.id, { extras: { agentModeData } })
  }
  catch (error) {
    logWarn('[agentMode] No checkpoint could be made', error)
  }
}
