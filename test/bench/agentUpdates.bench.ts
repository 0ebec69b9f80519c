/*
 * Starts a bridge with a page on one side and an agent process on the other, and passes each
 * update of the agent on to the page. The agent writes the time of sending into its messages, from
 * which the page's side works out the delay.
 */
import type { BenchRow } from './benchRow.ts'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { connectAgent } from '#main/agents/connectAgent.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'
import { openPage, startBridge } from '#test/desktop/bridgeClient.ts'

function silent() {}
const log = { error: silent, warn: silent, info: silent, verbose: silent, debug: silent, silly: silent, log: silent }

/** How long a coding agent's words are on their way to the page while it sends 500 updates a second. */
export default async function (): Promise<BenchRow[]> {
  const bridge = await startBridge()
  bridge.channels.handle('agents:detect', () => ({ status: 200 }))
  const page = await openPage(bridge)
  // One answered request shows that the page is connected before updates begin to flow.
  await page.request('agents:detect')
  const times: number[] = []
  // Replaces push on the list of events, so that an update is timed at the moment it arrives.
  // Adding timeOrigin turns the process's own clock into time since 1970, which two processes can
  // compare.
  page.events.push = ([, update]) => {
    const { type, content } = update as { type: string, content: string }
    return type === 'agent_message' ? times.push(performance.timeOrigin + performance.now() - Number(content)) : 0
  }

  const guard = createProcessGuard()
  const agent = await connectAgent({
    command: process.execPath,
    args: [join(import.meta.dirname, '../world/agent.ts'), ''],
    workspacePath: import.meta.dirname,
    guard,
    log,
    onUpdate: update => bridge.notify('agents:streamUpdate', update),
    onPermission: silent,
    onPermissionEnd: silent,
  })
  const { sessionId } = await agent.createSession({ workspacePath: import.meta.dirname })
  const delay = monitorEventLoopDelay({ resolution: 5 })
  delay.enable()
  await agent.prompt({ sessionId, text: 'race' })
  delay.disable()
  await agent.disconnect()
  guard.stop()
  page.close()
  await bridge.stop()

  times.sort((one, other) => one - other)
  return [
    { name: 'coding agent: an update to the page, median', value: times[Math.floor(times.length / 2)]!, unit: 'ms', limit: 5 },
    { name: 'coding agent: longest task at 500 updates a second', value: delay.max / 1e6, unit: 'ms', limit: 50 },
  ]
}
