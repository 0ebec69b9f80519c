import { join } from 'node:path'
import { createMcpSessions } from '#main/tools/mcpSessions.ts'

// Opens two servers, one of which does not end by itself, prints their process ids and waits to be killed.
function silent() {}
const log = { error: silent, warn: silent, info: silent, verbose: silent, debug: silent, silly: silent, log: silent }
const sessions = createMcpSessions({ logins: { providerFor: async () => undefined }, log })
const server = join(import.meta.dirname, '../world/mcpServer.ts')
const { sessionId } = await sessions.listTools({ serverConfigs: [
  { toolId: 'a', command: process.execPath, args: [server] },
  { toolId: 'b', command: process.execPath, args: [server, '--stubborn'] },
] })
const pids = await Promise.all(['a', 'b'].map(async (toolId) => {
  const { body } = await sessions.useTool({ sessionId, toolId, functionName: 'pid' })
  return (body![0] as { text: string }).text
}))
console.log(pids.join(' '))
setInterval(silent, 1000)
