import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProviderStatusResult, ProviderUsageWindow } from '#shared/agents/accountUsage.ts'
import { addressOf } from '#shared/addresses.ts'
import { inCodexHome } from '../codexHome.ts'
import { askService, percentOf, readAgentFile, UsageError, writeAgentFile } from './usageService.ts'

const LIMIT_MS = 15_000
const TOKEN_AGE_MS = 8 * 24 * 60 * 60_000
/** The public name under which Codex itself signs in. */
const OAUTH_CLIENT_ID = 'app_EMoamEEZ73f0CkXaXp7hrann'

interface Tokens { access_token?: string, refresh_token?: string, id_token?: string, account_id?: string }
interface Login { OPENAI_API_KEY?: string | null, auth_mode?: string, last_refresh?: string, tokens?: Tokens | null }
interface Window { used_percent?: number, limit_window_seconds?: number, reset_at?: number }
interface Usage { email?: string, plan_type?: string, rate_limit?: { primary_window?: Window | null, secondary_window?: Window | null } | null }

const loginPath = () => inCodexHome('auth.json')

function isOld({ last_refresh: time }: Login): boolean {
  const age = Date.now() - Date.parse(time ?? '')
  return !(age <= TOKEN_AGE_MS)
}

/** Reads what a token says, unchecked: only its sender could check it. */
function readClaims(token: string | undefined): { email?: unknown, name?: unknown } {
  try {
    return JSON.parse(Buffer.from(token!.split('.')[1]!, 'base64url').toString()) ?? {}
  }
  catch {
    return {}
  }
}

async function renew(login: Login, log: DesktopLogger): Promise<Login> {
  const { refresh_token } = login.tokens ?? {}
  if (login.OPENAI_API_KEY || !refresh_token || !isOld(login))
    return login
  try {
    const answer = await askService<Tokens>(`${addressOf('openAiLogin')}/oauth/token`, {
      service: 'The login service',
      limitMs: LIMIT_MS,
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ client_id: OAUTH_CLIENT_ID, grant_type: 'refresh_token', refresh_token, scope: 'openid profile email' }),
    })
    if (!answer.access_token)
      return login
    const { access_token, refresh_token: nextToken = refresh_token, id_token = login.tokens?.id_token } = answer
    const renewed = { ...login, tokens: { ...login.tokens, access_token, refresh_token: nextToken, id_token }, last_refresh: new Date().toISOString() }
    await writeAgentFile(loginPath(), renewed).catch(error => log.warn('Codex\' renewed login could not be written:', error))
    return renewed
  }
  catch (error) {
    // The old login may still work.
    log.warn('Codex\' login could not be renewed:', (error as Error).message)
    return login
  }
}

function toWindow(label: ProviderUsageWindow['label'], window: Window | null | undefined): ProviderUsageWindow[] {
  if (!window)
    return []
  const { used_percent, limit_window_seconds: seconds, reset_at: resetTime } = window
  return [{
    label,
    utilization: percentOf(used_percent),
    resetsAt: resetTime ? new Date(resetTime * 1000).toISOString() : null,
    windowDurationMins: seconds ? Math.round(seconds / 60) : null,
  }]
}

/** When a request fails, answers what is known all the same, with the failure. */
export async function readCodexUsage(log: DesktopLogger): Promise<{ result: ProviderStatusResult, failure?: UsageError }> {
  const stored = await readAgentFile<Login>(loginPath(), 'codex')
  if (!stored)
    throw new UsageError(401, 'No Codex auth found. Run `codex` to authenticate.')
  const login = await renew(stored, log)
  const token = login.OPENAI_API_KEY || login.tokens?.access_token
  if (!token)
    throw new UsageError(401, 'No Codex access token found. Run `codex` to authenticate.')

  let usage: Usage = {}
  let failure: UsageError | undefined
  try {
    const { account_id: accountId } = login.tokens ?? {}
    usage = await askService<Usage>(`${addressOf('codexUsage')}/backend-api/wham/usage`, {
      service: 'OpenAI usage API',
      limitMs: LIMIT_MS,
      headers: { authorization: `Bearer ${token}`, ...accountId && { 'ChatGPT-Account-Id': accountId } },
    })
  }
  catch (error) {
    failure = error as UsageError
  }

  const claims = readClaims(login.tokens?.id_token)
  const email = usage.email || claims.email
  const plan = usage.plan_type ? usage.plan_type[0]!.toUpperCase() + usage.plan_type.slice(1) : login.auth_mode ?? null
  return {
    failure,
    result: {
      agentId: 'codex',
      account: { plan, ...typeof email === 'string' && { email }, ...typeof claims.name === 'string' && { organizationName: claims.name } },
      usageWindows: [...toWindow('Session', usage.rate_limit?.primary_window), ...toWindow('Weekly', usage.rate_limit?.secondary_window)],
      fetchedAt: Date.now(),
      dashboardUrl: 'https://platform.openai.com/usage',
      statusPageUrl: 'https://status.openai.com',
    },
  }
}
