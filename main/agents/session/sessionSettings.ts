/*
 * Changes a session's settings at its agent and then brings the session's own state into line with
 * the outcome. Both setters queue their requests through `lastChange` on the session, so two
 * requests never overlap. A mode goes out as a config option when the agent lists one for it, and
 * by its own request otherwise.
 */
import type { ACPConfigValue } from '#shared/agents/configOptions.ts'
import type { openAgentConnection } from '../connection/agentConnection.ts'
import type { AgentSession } from './agentSession.ts'
import { findConfigOption } from '#shared/agents/configOptions.ts'
import { mapToAgentMode } from '#shared/agents/sessionModes.ts'
import { isRecord } from '#shared/isRecord.ts'
import { ACPError } from '../acpError.ts'
import { applyAnswer, changeConfigOption } from './agentSession.ts'

type AgentConnection = Pick<ReturnType<typeof openAgentConnection>, 'request'>

/** Changes of a session follow each other; a prompt waits for those under way, and fails with the last. */
function change<Result>(session: AgentSession, task: () => Promise<Result>): Promise<Result> {
  // Passed as both handlers, the task starts once the earlier change has settled, even when that
  // one failed.
  const result = session.lastChange.then(task, task)
  session.lastChange = result
  const forget = () => {
    // A later change may already stand here, and resetting then would let a third one start beside
    // it.
    if (session.lastChange === result)
      session.lastChange = Promise.resolve()
  }
  result.then(forget, forget)
  return result
}

export function setConfigOption(
  connection: AgentConnection,
  session: AgentSession,
  { configId, value }: { configId: string, value: ACPConfigValue },
): Promise<void> {
  return change(session, async () => {
    const answer = await connection.request<unknown>('session/set_config_option', { sessionId: session.sessionId, configId, value })
    if (isRecord(answer) && ['configOptions', 'modes', 'models', 'modelId', 'model'].some(key => key in answer))
      return applyAnswer(session, answer)
    // The answer told no new state, so the requested value counts as the current one.
    const option = session.configOptions.find(({ id }) => id === configId)
    if (option)
      changeConfigOption(session, { ...option, currentValue: value })
  })
}

/** Takes a mode of the agent's or one of the program's, such as "ask". */
export async function setMode(connection: AgentConnection, session: AgentSession, modeId: string): Promise<void> {
  const agentModeId = mapToAgentMode(session.availableModes, modeId)
  if (!agentModeId) {
    const offered = session.availableModes.map(({ id }) => id).join(', ')
    throw new ACPError('SESSION_ERROR', `Mode '${modeId}' is not supported by this agent${offered && ` (available: ${offered})`}`, { recoverable: true })
  }
  const option = findConfigOption(session.configOptions, 'mode')
  // This stays outside `change`: queued from within a task, it would wait for that same task
  // forever.
  if (option)
    return setConfigOption(connection, session, { configId: option.id, value: agentModeId })
  await change(session, async () => {
    await connection.request('session/set_mode', { sessionId: session.sessionId, modeId: agentModeId })
    session.currentModeId = agentModeId
  })
}
