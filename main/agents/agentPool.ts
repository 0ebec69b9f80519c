import type { ACPSessionEndedEvent } from '#shared/channels/agents.ts'
import type { AgentClient } from './connectAgent.ts'
import { ACPError } from './acpError.ts'

const MOST_AGENTS = 5

export interface PooledAgent {
  client: Promise<AgentClient>
  sessionIds: Set<string>
  /** How many requests the agent is working on; only an idle agent may be ended. */
  tasks: number
  usedAt: number
  /** A command that the agent has started may still run. */
  leavesSomething?: boolean
  /** How often the agent's adapter had failed before this start. The same for all who wait for it, or one failure would count twice. */
  earlierFailures?: number
  stopper: AbortController
}

/** What was quiet for longest comes first, but last what has left something running. */
export function byUse(one: Pick<PooledAgent, 'usedAt' | 'leavesSomething'>, other: typeof one): number {
  return Number(one.leavesSomething ?? false) - Number(other.leavesSomething ?? false) || one.usedAt - other.usedAt
}

interface AgentPoolOptions { onSessionEnd: (event: ACPSessionEndedEvent) => void }

/** The running agents. Sessions of one agent share its process. */
export function createAgentPool({ onSessionEnd }: AgentPoolOptions) {
  const agents = new Map<string, PooledAgent>()

  function forget(agent: PooledAgent, reason: ACPSessionEndedEvent['reason']) {
    const key = [...agents].find(([, other]) => other === agent)?.[0]
    if (key === undefined)
      return
    agents.delete(key)
    agent.sessionIds.forEach(sessionId => onSessionEnd({ sessionId, reason }))
  }

  async function end(agent: PooledAgent): Promise<void> {
    forget(agent, 'pool_eviction')
    const client = await agent.client.catch(() => undefined)
    await client?.disconnect()
  }

  function makeRoom() {
    if (agents.size < MOST_AGENTS)
      return
    const [oldest] = [...agents.values()].filter(({ tasks }) => tasks === 0).sort(byUse)
    if (!oldest)
      throw new ACPError('SESSION_ERROR', `${MOST_AGENTS} agents are at work. Wait for one to finish, or stop it.`, { recoverable: true })
    void end(oldest)
  }

  return {
    /** The agent for this key, which is started if need be. Calls while it starts share it. */
    get(key: string, start: (signal: AbortSignal) => Promise<AgentClient>): PooledAgent {
      const known = agents.get(key)
      if (known)
        return known
      makeRoom()
      const stopper = new AbortController()
      const agent: PooledAgent = { client: start(stopper.signal), sessionIds: new Set(), tasks: 0, usedAt: Date.now(), stopper }
      agents.set(key, agent)
      agent.client.then(client => client.ended).then(() => forget(agent, 'process_exited'), () => forget(agent, 'process_exited'))
      return agent
    },
    async run<Result>(agent: PooledAgent, task: (client: AgentClient) => Promise<Result>): Promise<Result> {
      agent.tasks++
      const begunAt = Date.now()
      const hasDoneNothingElse = () => agent.tasks === 1 && agent.usedAt <= begunAt
      let isInTime = true
      try {
        const client = await agent.client
        return await task(client).catch(async (error) => {
          isInTime = !(error instanceof ACPError) || error.type !== 'TIMEOUT'
          // Often only one folder is slow. An agent that still answers goes on, with all that it has left running in others.
          if (!isInTime && hasDoneNothingElse() && !await client.isResponsive() && hasDoneNothingElse())
            void end(agent)
          throw error
        })
      }
      finally {
        agent.tasks--
        if (isInTime)
          agent.usedAt = Date.now()
      }
    },
    /** Ends an agent in which no session has begun yet. All who wait for it fail then. */
    stopStart(key: string): void {
      const agent = agents.get(key)
      if (agent?.sessionIds.size !== 0)
        return
      forget(agent, 'process_exited')
      agent.stopper.abort(new ACPError('CANCELLED', 'The start of the agent was stopped', { recoverable: true }))
    },
    end,
    endIfUnused: async (agent: PooledAgent) => agent.sessionIds.size === 0 && agent.tasks === 0 ? end(agent) : undefined,
    /** Ends idle agents, which hold the folder in which they were started. Their sessions go on with the next prompts. */
    endIdle: async () => void await Promise.all([...agents.values()].filter(({ tasks }) => tasks === 0).map(end)),
    endAll: async () => void await Promise.all([...agents.values()].map(end)),
  }
}
