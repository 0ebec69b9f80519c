import type { LoginTexts, OAuthAnswer, OAuthCheck, OAuthState } from '#shared/channels/tools.ts'
import type { WorkspaceTarget } from '#ui/data/exchange/withWorkspaceDatabase.ts'
import type { NamedServerConfig, ToolServer } from './serverConfig.ts'
import { reactive, watchEffect } from 'vue'
import { LOGIN_TEXTS } from '#shared/channels/tools.ts'
import { isRunningAsApp, requireDesktopApi } from '#ui/core/desktop.ts'
import { t } from '#ui/core/i18n/i18n.ts'
import { logWarn } from '#ui/core/log/log.ts'
import { Result } from '#ui/core/result.ts'
import { useEnvironmentsStore } from '#ui/data/environments/environmentsStore.ts'
import { withWorkspaceDatabase } from '#ui/data/exchange/withWorkspaceDatabase.ts'
import { schemaTools } from '#ui/data/schema/schema.ts'
import { askCompanion, companion } from '#ui/data/tools/companion.ts'
import { fetchToolsElsewhere } from '#ui/data/tools/fetchToolsElsewhere.ts'
import { fetchTools } from '#ui/data/tools/tools.ts'
import { withVariables } from './mcpCalls.ts'
import { buildHttpServerConfig, isHttpTool } from './serverConfig.ts'

export type ToolOAuthState = OAuthState
/** `url`: the server that was asked, since a tool may get another one. `verified`: it took the login. */
export interface KnownOAuthState { state: OAuthState, url?: string, verified?: boolean, lastChecked: number }

/** By the tools' `toolId`. */
export const oauthStates: Record<string, KnownOAuthState | undefined> = reactive({})

const NOT_IN_BROWSER = 'OAuth is not supported in the browser. Add Authorization: Bearer <token> in the tool config.'

function remember({ toolId, url }: NamedServerConfig, state: OAuthState, verified?: boolean): void {
  oauthStates[toolId] = { state, url, verified, lastChecked: Date.now() }
}

async function filled(config: NamedServerConfig) {
  const environments = useEnvironmentsStore()
  await environments.ensureLoaded()
  return { serverConfig: withVariables(config, environments.substituteEnvVars) }
}

/** Statuses of 4xx and 5xx carry the reason in their message. */
function accepted<T extends { status: number, message?: string }>(answer: T, fallback: string): T {
  if (answer.status !== 200)
    throw new Error(answer.message || fallback)
  return answer
}

function requireHttpInDesktop(config: NamedServerConfig, refusal = NOT_IN_BROWSER) {
  if (!isHttpTool(config))
    throw new Error('Only HTTP tools support authorization')
  if (!isRunningAsApp)
    throw new Error(refusal)
  return requireDesktopApi()
}

/** Opens the login in the system's browser; `oauthCheck` tells later how it ended. */
function begin(channel: 'tools:authorizeTool' | 'tools:oauth:reopen', config: NamedServerConfig, refusal?: string): Promise<Result<OAuthAnswer>> {
  return Result.from(async () => {
    const desktop = requireHttpInDesktop(config, refusal)
    const before = oauthStates[config.toolId]
    remember(config, 'in_flight')
    try {
      return accepted(await desktop.sendAndReceive(channel, await filled(config)), 'Failed to start authorization')
    }
    catch (error) {
      oauthStates[config.toolId] = before
      throw error
    }
  })
}

export function authorizeMcpTool(config: NamedServerConfig) {
  return begin('tools:authorizeTool', config, 'OAuth is not supported in browser. Add Authorization: Bearer token in tool config.')
}
export const oauthReopen = (config: NamedServerConfig) => begin('tools:oauth:reopen', config)

export function oauthFinish(config: NamedServerConfig, code: string): Promise<Result<{ status: number, message: string, state: OAuthState }>> {
  return Result.from(async () => {
    const { status, message, state } = await requireHttpInDesktop(config).sendAndReceive('tools:oauth:finish', { ...await filled(config), code })
    const isKnown = state === 'authorized' || state === 'in_flight' || state === 'incomplete'
    if (status !== 200 && !(status === 403 && isKnown))
      throw new Error(message || 'Failed to finish')
    const reached = isKnown ? state : 'authorized'
    remember(config, reached, reached === 'authorized')
    return { status, message: message || 'Authorization completed', state: reached }
  })
}

export function oauthReset(config: NamedServerConfig): Promise<Result<OAuthAnswer>> {
  return Result.from(async () => {
    const answer = accepted(await requireHttpInDesktop(config).sendAndReceive('tools:oauth:reset', await filled(config)), 'Failed to reset')
    remember(config, 'unauthorized')
    return answer
  })
}

/** Forgets the logins of deleted tools. A login belongs to the address, which another tool may still use, also one of another workspace. */
export async function forgetLogins(deleted: readonly ToolServer[], remaining: readonly ToolServer[]): Promise<void> {
  const areUnusedIn = (tools: readonly ToolServer[]) => (tool: ToolServer) => !tools.some(({ config }) => config?.url === tool.config?.url)
  const unused = isRunningAsApp ? deleted.filter(({ config }) => isHttpTool(config)).filter(areUnusedIn(remaining)) : []
  if (unused.length > 0) {
    const elsewhere = await Result.from(fetchToolsElsewhere)
    if (elsewhere.isErr)
      logWarn('The logins of deleted tools stay, since other workspaces may use them', elsewhere.error)
    else
      await Promise.all(unused.filter(areUnusedIn(elsewhere.value)).map(tool => oauthReset(buildHttpServerConfig(tool))))
  }
  deleted.forEach(({ toolId }) => delete oauthStates[toolId])
}

/** Reads the tools of a workspace that is about to be deleted. Answers what ends their servers and forgets their logins afterwards. */
export async function noteLogins(workspace: Pick<WorkspaceTarget, 'slug'>): Promise<() => Promise<void>> {
  const tools = await withWorkspaceDatabase(workspace, db => db.select().from(schemaTools))
  return async () => {
    requireDesktopApi().send('tools:endServersOf', tools.map(({ id }) => id))
    await forgetLogins(tools, (await fetchTools()).unwrap())
  }
}

export function oauthStatus(config: NamedServerConfig): Promise<Result<Pick<OAuthCheck, 'lastAuthUrl' | 'hasVerifier'>>> {
  return Result.from(async () => {
    if (isRunningAsApp)
      return (await requireDesktopApi().sendAndReceive('tools:oauth:status', await filled(config))).body
    if (!isHttpTool(config))
      throw new Error('Not supported in web mode')
    return { hasVerifier: false }
  })
}

/** A token that is written into the tool is all that counts where nobody can be asked. */
function checkInPage({ headers = {}, auth }: NamedServerConfig): OAuthCheck {
  const own = Object.entries(headers).find(([name]) => name.toLowerCase() === 'authorization')?.[1]
  const authorization = own ?? (auth?.type === 'bearer' ? `Bearer ${auth.token ?? ''}` : '')
  const hasTokens = /^bearer\s+\S/i.test(authorization)
  return { state: hasTokens ? 'authorized' : 'unauthorized', hasTokens, hasVerifier: false }
}

export function oauthCheck(config: NamedServerConfig): Promise<Result<OAuthCheck>> {
  return Result.from(async () => {
    const request = await filled(config)
    let checked: OAuthCheck
    if (isRunningAsApp) {
      const { status, body } = await requireDesktopApi().sendAndReceive('tools:oauth:check', request)
      if (status !== 200)
        throw new Error('Failed to check the authorization')
      checked = body
    }
    else if (!isHttpTool(config)) {
      throw new Error('Not supported in web mode')
    }
    else if (companion.isConnected) {
      checked = await askCompanion<OAuthCheck>('mcp/oauth/check', { body: request })
    }
    else {
      checked = checkInPage(request.serverConfig)
      if (!checked.hasTokens)
        return checked
    }
    remember(config, checked.state, checked.verified)
    return checked
  })
}

/** The user's browser comes back to the desktop process, which has no texts of its own. */
export function tellLoginTexts(): void {
  watchEffect(() =>
    requireDesktopApi().send('tools:setLoginTexts', Object.fromEntries(LOGIN_TEXTS.map(name => [name, t(`toolbox.auth.page.${name}`)])) as LoginTexts),
  )
}

/** A user who takes long in the browser, or looks back in between, may still finish a login that counts as "incomplete" by then. */
export const mayLoginEnd = (toolId: string): boolean => ['in_flight', 'incomplete'].includes(oauthStates[toolId]?.state ?? '')

/** A login ends in the browser, and nothing tells the page: it asks when the user comes back. */
export async function checkOpenLogins(tools: { toolId: string, config: NamedServerConfig | Omit<NamedServerConfig, 'toolId'> }[]): Promise<void> {
  await Promise.all(tools.filter(({ toolId }) => mayLoginEnd(toolId)).map(({ toolId, config }) => oauthCheck({ ...config, toolId })))
}
