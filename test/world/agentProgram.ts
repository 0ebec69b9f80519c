import { join } from 'node:path'
import { connectAgent } from '#main/agents/connectAgent.ts'
import { createProcessGuard } from '#main/shell/system/processGuard.ts'

// Lets an agent run a command, says who they are and waits to be killed.
function silent() {}
const log = { error: silent, warn: silent, info: silent, verbose: silent, debug: silent, silly: silent, log: silent }
const agent = await connectAgent({
  command: process.execPath,
  args: [join(import.meta.dirname, 'agent.ts')],
  workspacePath: import.meta.dirname,
  guard: createProcessGuard({ secondsToNotice: 1 }),
  log,
  onUpdate: update => update.type === 'agent_message' && console.log(update.content),
  onPermission: silent,
  onPermissionEnd: silent,
})
const { sessionId } = await agent.createSession({ workspacePath: import.meta.dirname })
await agent.prompt({ sessionId, text: 'command' })
