import type { ACPErrorInstance } from '#shared/agents/acpError.ts'
import type { AgentsRequests } from '#shared/channels/agents.ts'
import { requireDesktopApi } from '#ui/core/desktop.ts'
import { copyRecord } from '#ui/core/json.ts'

type Request<C extends keyof AgentsRequests> = Parameters<AgentsRequests[C]>[0]
type Answer<C extends keyof AgentsRequests> = NonNullable<ReturnType<AgentsRequests[C]>['data']>

/** The desktop process or the agent refuses. */
export class AgentRequestError extends Error {
  readonly status: number
  /** What the answer tells in spite of the refusal. */
  readonly data: unknown
  constructor(status: number, message: string, data?: unknown) {
    super(message)
    this.status = status
    this.data = data
  }
}

/** Asks the desktop process for something that concerns a coding agent. Answers the data, or throws why there are none. */
export async function requestAgents<C extends keyof AgentsRequests>(
  channel: C,
  ...request: Request<C> extends undefined ? [] : [Request<C>]
): Promise<Answer<C>> {
  const send = requireDesktopApi().sendAndReceive as (channel: C, ...request: unknown[]) => Promise<ReturnType<AgentsRequests[C]>>
  const { status, message, data } = await send(channel, ...request.map(copyRecord))
  if (status !== 200)
    throw new AgentRequestError(status, message ?? '', data)
  return data as Answer<C>
}

/** Why something failed, for the screens. */
export function toAgentError(error: unknown): ACPErrorInstance {
  const status = error instanceof AgentRequestError ? error.status : undefined
  return {
    type: status === 401 ? 'AUTHENTICATION_FAILED' : status ? 'AGENT_ERROR' : 'CONNECTION_FAILED',
    message: error instanceof Error ? error.message : String(error),
    recoverable: true,
  }
}

/** Ends the session of a chat that is gone. A refusal is ignored, since a session that is not open needs no end. Other errors are thrown, for another try. */
export async function endSession(sessionId: string): Promise<void> {
  await requestAgents('agents:terminateSession', { sessionId, isSplitDeleted: true }).catch((error) => {
    if (!(error instanceof AgentRequestError))
      throw error
  })
}
