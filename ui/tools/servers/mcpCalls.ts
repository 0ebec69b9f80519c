import type { McpListRequest, McpToolsListResult, McpToolUseResult } from '#shared/channels/tools.ts'
import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { NamedServerConfig } from './serverConfig.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { generateId } from '#ui/core/generateId.ts'
import { translateDesktopError } from '#ui/core/i18n/desktopErrors.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { formatList } from '#ui/core/i18n/languageFormats.ts'
import { logError } from '#ui/core/log/log.ts'
import { DEFAULT_TIMEOUT_MS } from '#ui/core/network/timeouts.ts'
import { Result } from '#ui/core/result.ts'
import { requestStoppably } from '#ui/core/system/stoppableRequest.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { describeMissingVariables, namesOfVariables, withShowableTexts } from '#ui/data/environments/foreignVariables.ts'
import { askCompanion, companion } from '#ui/data/tools/companion.ts'
import { buildHttpServerConfig, isHttpTool } from './serverConfig.ts'

interface McpToolCall { toolId: string, functionName: string, sessionId: string, args?: Record<string, unknown>, toolConfig?: McpServerConfig }

type Substitute = (text: string) => string

/** Changes every text within a record or a list. */
export function mapTexts<T>(value: T, change: Substitute): T {
  if (typeof value === 'string')
    return change(value) as T
  if (Array.isArray(value))
    return value.map(item => mapTexts<unknown>(item, change)) as T
  if (typeof value === 'object' && value !== null)
    return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, mapTexts<unknown>(item, change)])) as T
  return value
}

/** What the server gets: with the values of the variables, and nothing that only the Toolbox knows. */
export function withVariables(config: NamedServerConfig, substitute: Substitute): NamedServerConfig {
  if (isHttpTool(config))
    return mapTexts(buildHttpServerConfig({ toolId: config.toolId, config }), substitute)
  const { toolId, command, args = [], env } = config
  // Files of other programs also hold numbers.
  const texts = Object.fromEntries(Object.entries(env ?? {}).map(([name, value]) => [name, String(value)]))
  return mapTexts({ toolId, command, args, env: texts }, substitute)
}

export function currentCommandPaths() {
  const { substituteEnvVars } = useEnvironmentsStore()
  return companion.commandPaths.filter(({ command, path }) => command && path).map(({ command, path }) => ({ command, path: substituteEnvVars(path) }))
}

/** How long the companion waits for a silent server. Then it lists the others alone. */
const COMPANION_PATIENCE_MS = 60_000

function limited(signal?: AbortSignal, patience = COMPANION_PATIENCE_MS) {
  return AbortSignal.any([AbortSignal.timeout(patience + DEFAULT_TIMEOUT_MS), ...signal ? [signal] : []])
}

type ListingOptions = Pick<McpListRequest, 'keepsOthers' | 'patience'>

async function listOnTheRoad(
  serverConfigs: NamedServerConfig[],
  sessionId: string | null | undefined,
  signal?: AbortSignal,
  options: ListingOptions = {},
): Promise<McpToolsListResult> {
  const request = { serverConfigs, commandPaths: currentCommandPaths(), sessionId, ...options }
  if (isRunningAsApp)
    return requestStoppably('tools:listTools', request, 'tools:stopRequest', signal)
  const { endHttpMcpSession, listHttpMcpTools } = await import('./httpMcpClient.ts')
  if (serverConfigs.every(isHttpTool)) {
    if (!options.keepsOthers)
      void endLentSession(sessionId)
    return listHttpMcpTools({ tools: serverConfigs, sessionId: sessionId ?? undefined, signal, keepsOthers: options.keepsOthers })
  }
  // From now on the session's calls go to the companion, which has all of its servers.
  const id = sessionId ?? generateId()
  endHttpMcpSession(id)
  lentSessions.add(id)
  return askCompanion('mcp/tools/list', {
    query: { sessionId: id },
    body: { serverConfigs, commandPaths: request.commandPaths, ...options },
    signal: limited(signal, options.patience),
  })
}

/** Sessions that the companion holds for this page. It does not notice when the page closes. */
const lentSessions = new Set<string>()

async function endLentSession(sessionId: string | null | undefined): Promise<void> {
  if (sessionId && lentSessions.delete(sessionId) && companion.isConnected) {
    await askCompanion('mcp/tools/list', { query: { sessionId }, body: { serverConfigs: [], commandPaths: [] }, keepalive: true })
      .catch(error => logError('Failed to end tool servers', error))
  }
}
if (!isRunningAsApp)
  globalThis.addEventListener?.('pagehide', () => lentSessions.forEach(endLentSession))

/** Why a server cannot start, as far as is known beforehand. It would take the name of a missing variable for the value. */
function findObstacle(filled: NamedServerConfig): string | undefined {
  const missing = describeMissingVariables(filled)
  if (missing)
    return missing
  // The space marks variables that the user refused at the import.
  const refused = namesOfVariables(mapTexts(filled, text => text.replaceAll('{ VORN_', '{VORN_')))
  if (refused.length > 0)
    return t('toolbox.picker.missingValues', { names: formatList(refused) })
  if (!isRunningAsApp && !companion.isConnected && !isHttpTool(filled))
    return t('remoteToolsConnector.connectionRequired')
}

/**
 * Starts or finds the servers and answers for each what it offers or, in `failures`, why it offers nothing.
 * Those that are no longer listed are ended, unless it `keepsOthers`.
 */
export function listMcpTools(
  configs: NamedServerConfig[],
  sessionId: string | null | undefined,
  signal?: AbortSignal,
  options?: ListingOptions,
): Promise<Result<McpToolsListResult>> {
  return Result.from(async () => {
    if (configs.length === 0)
      throw new Error('No tools to prepare')
    const environments = useEnvironmentsStore()
    await environments.ensureLoaded()
    const filled = configs.map(config => withVariables(config, environments.substituteEnvVars))
    const failures = filled.flatMap((config) => {
      const message = findObstacle(config)
      return message ? { toolId: config.toolId, message } : []
    })
    const startable = filled.filter(({ toolId }) => !failures.some(failure => failure.toolId === toolId))
    if (startable.length === 0)
      return { status: 200, sessionId: sessionId ?? generateId(), servers: [], failures }
    const listed = await listOnTheRoad(startable, sessionId, signal, options)
    if (listed.status !== 200) {
      logError('Failed to list local tools', listed.message)
      throw new Error(listed.message || 'Failed to list local tools')
    }
    const failed = (listed.failures ?? []).map(failure => ({ ...failure, message: translateDesktopError(failure.message) }))
    return withShowableTexts({ ...listed, failures: [...failures, ...failed] })
  })
}

async function callOnTheRoad({ toolId, functionName, sessionId, args, toolConfig }: McpToolCall, signal?: AbortSignal): Promise<McpToolUseResult> {
  const request = { toolId, functionName, sessionId, toolArgs: args }
  if (isRunningAsApp)
    return requestStoppably('tools:useTool', request, 'tools:stopRequest', signal)
  if (isHttpTool(toolConfig)) {
    const { isHttpMcpSession, useHttpMcpTool } = await import('./httpMcpClient.ts')
    // A server that was listed together with programs is reached through the companion.
    if (isHttpMcpSession(sessionId) || !companion.isConnected)
      return useHttpMcpTool(request, signal)
  }
  return askCompanion('mcp/tools/use', { query: { sessionId, toolId, functionName }, body: { args, commandPaths: currentCommandPaths() }, signal })
}

/**
 * Variables in the arguments are not filled in: a model writes what others tell it, even the name of a
 * variable with a key. If the session has ended, as after a long pause, it is listed again for one more try.
 */
export async function useMcpTool(
  call: McpToolCall,
  signal?: AbortSignal,
  listAgain?: () => Promise<Result<McpToolsListResult>>,
): Promise<Result<McpToolUseResult>> {
  const answer = await Result.from(async () => {
    const answer = await callOnTheRoad({ ...call, args: call.args ?? {} }, signal)
    if ((answer.status ?? 200) !== 200)
      throw Object.assign(new Error(answer.error || 'Failed to use tool'), { status: answer.status })
    return answer
  })
  const isSessionGone = answer.isErr && (answer.error as { status?: number }).status === 404
  const listed = isSessionGone && await listAgain?.()
  if (!listed || listed.isErr)
    return answer
  const failure = listed.value.failures?.find(({ toolId }) => toolId === call.toolId)
  return failure ? Result.err(new Error(failure.message)) : useMcpTool(call, signal)
}

/** Ends the servers of a session that will not be listed again. */
export async function endMcpSession(sessionId: string | null | undefined): Promise<void> {
  if (!sessionId)
    return
  if (isRunningAsApp)
    return requireDesktopApi().send('tools:endSession', sessionId)
  await endLentSession(sessionId)
  const { endHttpMcpSession } = await import('./httpMcpClient.ts')
  endHttpMcpSession(sessionId)
}
