import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js'
import type { Transport } from '@modelcontextprotocol/sdk/shared/transport.js'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProcessGuard } from '#main/shell/system/processGuard.ts'
import type { SessionServerConfig } from '#shared/channels/tools.ts'
import type { ToolCommandPath } from '#shared/tools/toolCommandPath.ts'
import { setTimeout as wait } from 'node:timers/promises'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { applicationName, applicationVersion } from '#main/shell/identity.ts'
import { fullCommandFinder } from '#main/shell/system/commandPaths.ts'
import { serverEnvironment, withFolderOf } from '#main/shell/system/serverEnvironment.ts'
import { once } from '#shared/once.ts'
import { describeError } from '#shared/tools/describeError.ts'
import { serverFetch } from './serverFetch.ts'
import { createStdioTransport } from './stdioTransport.ts'

/** A server that is shut down may leave a goodbye without an answer. */
const GOODBYE_LIMIT_MS = 2000
const MESSAGE_LIMIT = 1000

export const isHttpServer = ({ transport }: Pick<SessionServerConfig, 'transport'>) => transport === 'http'

export interface ServerConnection {
  client: Client
  /** True once the program or the connection has ended. */
  isGone: () => boolean
  /** What went wrong, as far as the server told it. */
  explain: (error: unknown) => string
  close: () => Promise<void>
}

interface ConnectOptions {
  config: SessionServerConfig
  commandPaths?: ToolCommandPath[]
  authProvider?: OAuthClientProvider
  guard: ProcessGuard
  log: Pick<DesktopLogger, 'debug' | 'info' | 'warn'>
  /** Closes the connection, at whatever step it is. */
  signal: AbortSignal
  timeout: number
}

export async function connectServer({ config, commandPaths, authProvider, guard, log, signal, timeout }: ConnectOptions): Promise<ServerConnection> {
  let isGone = false
  let reason: () => string | undefined = () => undefined
  let sayGoodbye: (() => Promise<void>) | undefined

  async function createTransport(): Promise<Transport> {
    if (isHttpServer(config)) {
      if (!URL.canParse(config.url ?? ''))
        throw new Error(`"${config.url ?? ''}" is no web address`)
      log.debug('Using HTTP transport for tool %s: %s', config.toolId, withoutQuery(config.url!))
      const transport = new StreamableHTTPClientTransport(new URL(config.url!), {
        fetch: serverFetch(config.url!),
        authProvider,
        requestInit: { headers: httpHeaders(config) },
      })
      sayGoodbye = () => transport.terminateSession()
      return transport
    }
    if (!config.command)
      throw new Error('The tool has neither a command nor an address')
    const command = fullCommandFinder(config.command, commandPaths)
    log.debug('Using command for tool %s: %s', config.toolId, command)
    const env = { ...withFolderOf(command, await serverEnvironment()), ...config.env }
    const transport = createStdioTransport({ command, args: config.args ?? [], env, guard, log })
    reason = transport.reason
    return transport
  }

  const explain = (error: unknown) => (reason() ?? describeError(error)).slice(0, MESSAGE_LIMIT)
  const client = new Client({ name: applicationName, version: applicationVersion }, { capabilities: {} })
  client.onclose = () => isGone = true
  const transport = await createTransport()
  signal.throwIfAborted()
  const close = once(end)
  const closeUnasked = () => void close()
  // The library resumes a broken stream by itself, but does not tell the open calls when it gives up.
  client.onerror = ({ message }) => void (message.startsWith('Maximum reconnection attempts') && close())
  signal.addEventListener('abort', closeUnasked)

  async function end() {
    signal.removeEventListener('abort', closeUnasked)
    if (sayGoodbye)
      await Promise.race([sayGoodbye().catch(() => {}), wait(GOODBYE_LIMIT_MS, undefined, { ref: false })])
    // Closes the transport, too: the client knows it only while they are connected.
    await Promise.allSettled([client.close(), transport.close()])
  }

  try {
    await client.connect(transport, { signal, timeout })
  }
  catch (error) {
    void close()
    throw new Error(explain(error), { cause: error })
  }

  return {
    client,
    isGone: () => isGone,
    explain,
    close,
  }
}

function httpHeaders({ headers = {}, auth }: SessionServerConfig): Record<string, string> {
  if (auth?.type !== 'bearer' || !auth.token)
    return headers
  const others = Object.entries(headers).filter(([name]) => name.toLowerCase() !== 'authorization')
  return { ...Object.fromEntries(others), Authorization: `Bearer ${auth.token}` }
}

/** Some services take their key in the address. */
export const withoutQuery = (address: string) => address.replace(/[?#].*$/s, '')
