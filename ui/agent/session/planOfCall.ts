import type { ACPToolCallInfo } from '#shared/agents/sessionEvents.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { requestAgents } from '../agents/requestAgents.ts'

/** Where Claude writes down what it means to do. */
const PLAN_FILE = /[/\\]\.claude[/\\]plans[/\\][^/\\]+\.md$/

/** The plan that an agent shows or has written with a call, as a text. */
export async function findPlanOfCall({ toolArgs, status }: ACPToolCallInfo): Promise<string | undefined> {
  const { plan, file_path: path } = (toolArgs ?? {}) as Record<string, unknown>
  if (typeof plan === 'string')
    return plan
  if (status !== 'completed' || typeof path !== 'string' || !PLAN_FILE.test(path))
    return undefined
  try {
    return (await requestAgents('agents:readPlanFile', { path })).content
  }
  catch (error) {
    logWarn('[agentMode] A plan could not be read', error)
    return undefined
  }
}
