import type { McpServerCatalog, McpToolsListResult, McpToolUseRequest, McpToolUseResult } from '#shared/channels/tools.ts'
import type { NamedServerConfig } from './serverConfig.ts'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { CallToolResultSchema, ListToolsResultSchema } from '@modelcontextprotocol/sdk/types.js'
import { promiseTimeout } from '@vueuse/core'
import { contentOf } from '#shared/tools/contentOf.ts'
import { describeError, isTimeout } from '#shared/tools/describeError.ts'
import { hasForgottenUs } from '#shared/tools/hasForgottenUs.ts'
import { readPages } from '#shared/tools/readPages.ts'
import { generateId } from '#ui/core/generateId.ts'
import { DEFAULT_TIMEOUT_MS } from '#ui/core/network/timeouts.ts'

/** The web build has no desktop process and speaks to HTTP servers itself. */
interface Connection { client: Client, transport: StreamableHTTPClientTransport, configHash: string, catalog?: McpServerCatalog }

const TOOL_TIMEOUT_MS = 600_000
/** How long a known server may take to list its tools anew. */
const PATIENCE_MS = 3000
/** For so long, a server that did not answer gets only `PATIENCE_MS` to connect: each prompt waits for it. */
const SILENCE_MS = 5 * 60_000

const sessions = new Map<string, Map<string, Connection>>()
/** The addresses of servers that did not answer, and until when this counts. */
const silent = new Map<string, number>()

export const isHttpMcpSession = (sessionId: string): boolean => sessions.has(sessionId)

async function close({ client, transport }: Connection): Promise<void> {
  await transport.terminateSession().catch(() => {})
  await client.close().catch(() => {})
}

function requestHeaders({ headers = {}, auth }: NamedServerConfig): Record<string, string> {
  const hasOwn = Object.keys(headers).some(name => name.toLowerCase() === 'authorization')
  return auth?.type === 'bearer' && auth.token && !hasOwn ? { ...headers, Authorization: `Bearer ${auth.token}` } : headers
}

async function connect(config: NamedServerConfig, known: Connection | undefined, signal?: AbortSignal): Promise<Connection> {
  const headers = requestHeaders(config)
  const configHash = JSON.stringify([config.url, headers])
  if (known?.configHash === configHash)
    return known
  if (known)
    void close(known)
  const transport = new StreamableHTTPClientTransport(new URL(config.url!), { requestInit: { headers } })
  const client = new Client({ name: 'VornWeb', version: 'web' })
  const isKnownSilent = (silent.get(config.url!) ?? 0) > Date.now()
  try {
    await client.connect(transport, { signal, timeout: isKnownSilent ? PATIENCE_MS : DEFAULT_TIMEOUT_MS })
    silent.delete(config.url!)
  }
  catch (error) {
    if (isTimeout(error))
      silent.set(config.url!, Date.now() + SILENCE_MS)
    throw error
  }
  return { client, transport, configHash }
}

async function readCatalog(toolId: string, connection: Connection, signal?: AbortSignal): Promise<McpServerCatalog> {
  const { client } = connection
  const offers = client.getServerCapabilities() ?? {}
  const [tools, prompts, resources] = await Promise.all([
    // `listTools` would compile checks for the tools' answers, which the page's policy forbids.
    offers.tools ? readPages(params => client.request({ method: 'tools/list', params }, ListToolsResultSchema, { signal }), page => page.tools) : [],
    // If these fail, the tools are still of use.
    offers.prompts ? readPages(params => client.listPrompts(params, { signal }), page => page.prompts).catch(() => []) : [],
    offers.resources ? readPages(params => client.listResources(params, { signal }), page => page.resources).catch(() => []) : [],
  ])
  return connection.catalog = { toolId, tools, prompts, resources }
}

async function openServer(connections: Map<string, Connection>, config: NamedServerConfig, signal?: AbortSignal): Promise<McpServerCatalog> {
  const known = connections.get(config.toolId)
  const connection = await connect(config, known, signal)
  connections.set(config.toolId, connection)
  const reading = readCatalog(config.toolId, connection, signal)
  // After a failure the next listing connects anew, even if this one no longer waits.
  reading.catch(() => signal?.aborted || (connection.configHash = ''))
  try {
    // Nobody waits for a stuck server: what it offered last is used.
    return await Promise.race([reading, ...connection.catalog ? [promiseTimeout(PATIENCE_MS).then(() => connection.catalog!)] : []])
  }
  catch (error) {
    signal?.throwIfAborted()
    connections.delete(config.toolId)
    void close(connection)
    if (connection !== known)
      throw error
    // The server was started anew or has forgotten us.
    return openServer(connections, config, signal)
  }
}

/** A server that does not answer stands in `failures`; the others work. */
export async function listHttpMcpTools(
  { tools, sessionId = generateId(), signal, keepsOthers }: { tools: NamedServerConfig[], sessionId?: string, signal?: AbortSignal, keepsOthers?: boolean },
): Promise<McpToolsListResult> {
  const connections = sessions.get(sessionId) ?? new Map<string, Connection>()
  sessions.set(sessionId, connections)
  const failures: NonNullable<McpToolsListResult['failures']> = []
  const servers = await Promise.all(tools.map(async (config) => {
    try {
      return await openServer(connections, config, signal)
    }
    catch (error) {
      signal?.throwIfAborted()
      connections.delete(config.toolId)
      failures.push({ toolId: config.toolId, message: describeError(error) })
      return []
    }
  }))
  for (const [toolId, connection] of connections) {
    if (keepsOthers || tools.some(config => config.toolId === toolId))
      continue
    connections.delete(toolId)
    void close(connection)
  }
  return { status: 200, sessionId, servers: servers.flat(), failures }
}

export async function useHttpMcpTool({ sessionId, toolId, functionName, toolArgs }: McpToolUseRequest, signal?: AbortSignal): Promise<McpToolUseResult> {
  const connection = sessions.get(sessionId)?.get(toolId)
  if (!connection)
    return { status: 404, error: 'HTTP MCP session not found' }
  try {
    const result = await connection.client.request({ method: 'tools/call', params: { name: functionName, arguments: toolArgs } }, CallToolResultSchema, {
      signal,
      timeout: TOOL_TIMEOUT_MS,
    })
    return { status: 200, body: contentOf(result), isError: result.isError }
  }
  catch (error) {
    signal?.throwIfAborted()
    return { status: hasForgottenUs(error) ? 404 : 500, error: describeError(error) }
  }
}

export function endHttpMcpSession(sessionId: string): void {
  sessions.get(sessionId)?.forEach(connection => void close(connection))
  sessions.delete(sessionId)
}
