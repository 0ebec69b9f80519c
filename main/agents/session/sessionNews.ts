import type { ACPSessionNews, ACPStreamUpdate } from '#shared/agents/sessionEvents.ts'
import type { AgentSession } from './agentSession.ts'

/** What belongs to a turn. All else is true of the session now, also when it comes while history is told. */
const TURN_NEWS: ACPSessionNews['type'][] = ['user_message', 'agent_message', 'thought', 'tool_call', 'plan']

/** Passes on what an agent tells of its sessions, as far as the page wants to know it. */
export function createSessionNews(onUpdate: (update: ACPStreamUpdate) => void) {
  function tell(session: AgentSession, news: ACPSessionNews) {
    if (news.type === 'tool_call')
      session.callsToTell.add(news.toolCall, () => send(session, news))
    else
      send(session, news)
  }

  function send({ sessionId, isLoading, history, told }: AgentSession, news: ACPSessionNews) {
    const isOld = history !== undefined && TURN_NEWS.includes(news.type)
    // The mode that an agent reports while it loads a session is not the one that the user has chosen.
    if ((isOld && history.replayRequestId === undefined) || (isLoading && news.type === 'current_mode_update'))
      return
    const update = {
      ...news,
      sessionId: (isLoading && history?.askedFor) || sessionId,
      timestamp: Date.now(),
      ...isOld && { replayRequestId: history.replayRequestId },
    }
    if (!isOld)
      told.add(update)
    onUpdate(update)
  }

  /** Ends the tool calls that are still open at the end of a turn, or of an old session's history. */
  function endCalls(session: AgentSession, isTurnDone = false) {
    session.toolCalls.endOpenCalls(isTurnDone).forEach(toolCall => tell(session, { type: 'tool_call', toolCall }))
    session.callsToTell.flush()
  }

  return { tell, endCalls }
}
