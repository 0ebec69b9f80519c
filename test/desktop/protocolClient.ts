import { setTimeout as wait } from 'node:timers/promises'
import { createLogins } from '#main/tools/logins/logins.ts'
import { createMcpSessions } from '#main/tools/mcpSessions.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { memorySecrets } from './memorySecrets.ts'

// Started by the protocol's own test suite with a server's address as last argument: lists, logs in if asked to, calls each tool.
const toStandardError = (...details: unknown[]) => console.error(...details)
const log = { error: toStandardError, warn: toStandardError, info: toStandardError, verbose: toStandardError, debug: toStandardError, silly: toStandardError, log: toStandardError }
const { client_id: clientId, client_secret: clientSecret } = JSON.parse(process.env.MCP_CONFORMANCE_CONTEXT ?? '{}') as Record<string, string>

// The address at which login services would find the program's description.
overrideAddresses({ assets: 'https://assets.test' })

const visits: Promise<unknown>[] = []
const logins = createLogins({ secrets: memorySecrets(), log, openLink: address => void visits.push(fetch(address).then(response => response.text())) })
const sessions = createMcpSessions({ logins, log })
const serverConfigs = [{ toolId: 'server', transport: 'http', url: process.argv.at(-1), auth: clientId ? { type: 'oauth' as const, clientId, clientSecret } : undefined }]

async function afterLogins() {
  await wait(100)
  while (visits.length > 0)
    await visits.shift()
}

let listed = await sessions.listTools({ serverConfigs })
for (let attempt = 0; attempt < 3 && listed.failures?.[0]?.needsLogin; attempt++) {
  await afterLogins()
  listed = await sessions.listTools({ serverConfigs, sessionId: listed.sessionId })
}
const call = (functionName: string) => sessions.useTool({ sessionId: listed.sessionId, toolId: 'server', functionName, toolArgs: { a: 5, b: 3 } })
let isFine = listed.failures?.length === 0
for (const { name } of listed.servers[0]?.tools ?? []) {
  let result = await call(name)
  // A tool may need more rights than the login has given, and ask for another login.
  if (result.status !== 200 && visits.length > 0) {
    await afterLogins()
    result = await call(name)
  }
  isFine &&= result.status === 200
}
await sessions.stop()
await logins.stop()
process.exit(isFine ? 0 : 1)
