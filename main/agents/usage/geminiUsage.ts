import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { ProviderStatusResult, ProviderUsageWindow } from '#shared/agents/accountUsage.ts'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { addressOf } from '#shared/addresses.ts'
import { askService, percentOf, readAgentFile, UsageError, writeAgentFile } from './usageService.ts'

const LIMIT_MS = 10_000
const EXPIRY_MARGIN_MS = 60_000
const DAY_MINUTES = 1440

interface Settings { security?: { auth?: { selectedType?: string } }, core?: { project?: string } }
interface Login { access_token?: string, refresh_token?: string, client_id?: string, client_secret?: string, expiry_date?: number, expires_at?: number }
interface Tier { currentTier?: { id?: string }, userTier?: string, cloudaicompanionProject?: string }
interface Bucket { modelId?: string, tokenType?: string, remainingFraction?: number, resetTime?: string }

const pathOf = (name: string) => join(homedir(), '.gemini', name)
const expiryOf = ({ expiry_date: date, expires_at: seconds }: Login) => date ?? (seconds ? seconds * 1000 : undefined)

async function renew(login: Login, log: DesktopLogger): Promise<Login> {
  const { client_id, client_secret, refresh_token } = login
  if (!client_id || !client_secret || !refresh_token || (expiryOf(login) ?? 0) - Date.now() > EXPIRY_MARGIN_MS)
    return login
  try {
    const answer = await askService<{ access_token?: string, expires_in?: number }>(`${addressOf('googleLogin')}/token`, {
      service: 'The login service',
      limitMs: LIMIT_MS,
      method: 'POST',
      headers: { 'content-type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams({ client_id, client_secret, refresh_token, grant_type: 'refresh_token' }).toString(),
    })
    if (!answer.access_token)
      return login
    const expiry = answer.expires_in ? Date.now() + answer.expires_in * 1000 : expiryOf(login)
    const renewed = { ...login, access_token: answer.access_token, ...expiry && { expiry_date: expiry } }
    await writeAgentFile(pathOf('oauth_creds.json'), renewed).catch(error => log.warn('Gemini\'s renewed login could not be written:', error))
    return renewed
  }
  catch (error) {
    // The old login may still work.
    log.warn('Gemini\'s login could not be renewed:', (error as Error).message)
    return login
  }
}

function planOf(tier: string | undefined): string | null {
  const known = ['Paid', 'Workspace', 'Free'].find(plan => tier?.toLowerCase().includes(plan.toLowerCase()))
  return known ?? tier ?? null
}

/** A family of models counts as used up as far as its most used model. */
function toWindow(label: 'Pro' | 'Flash', buckets: Bucket[]): ProviderUsageWindow[] {
  const remaining = ({ remainingFraction }: Bucket) => remainingFraction ?? 1
  const family = buckets.filter(({ modelId }) => modelId?.toLowerCase().includes(label.toLowerCase()))
  if (family.length === 0)
    return []
  const scarcest = family.reduce((least, bucket) => remaining(bucket) < remaining(least) ? bucket : least)
  return [{ label, utilization: percentOf((1 - remaining(scarcest)) * 100), resetsAt: scarcest.resetTime ?? null, windowDurationMins: DAY_MINUTES }]
}

/** When a request fails, answers what is known all the same, with the failure. */
export async function readGeminiUsage(log: DesktopLogger): Promise<{ result: ProviderStatusResult, failure?: UsageError }> {
  const settings = await readAgentFile<Settings>(pathOf('settings.json'), 'gemini')
  const loginType = settings?.security?.auth?.selectedType
  if (loginType && loginType !== 'oauth-personal')
    throw new UsageError(401, `Gemini auth type "${loginType}" not supported. Only oauth-personal works.`)
  const stored = await readAgentFile<Login>(pathOf('oauth_creds.json'), 'gemini')
  if (!stored)
    throw new UsageError(401, 'No Gemini OAuth credentials found. Run `gemini` to authenticate.')
  const { access_token: token } = await renew(stored, log)
  if (!token)
    throw new UsageError(401, 'Could not obtain Gemini access token.')

  let failure: UsageError | undefined
  const ask = <T>(service: string, method: string, body: object) => askService<T>(`${addressOf('geminiUsage')}/v1internal:${method}`, {
    service,
    limitMs: LIMIT_MS,
    method: 'POST',
    headers: { 'authorization': `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify(body),
  }).catch((error) => {
    failure ??= error as UsageError
    return {} as Partial<T>
  })
  const tier = await ask<Tier>('Gemini tier API', 'loadCodeAssist', { metadata: { ideType: 'GEMINI_CLI', pluginType: 'GEMINI' } })
  const project = tier.cloudaicompanionProject ?? settings?.core?.project
  const { buckets = [] } = await ask<{ buckets: Bucket[] }>('Gemini quota API', 'retrieveUserQuota', project ? { project } : {})
  const inputs = buckets.filter(({ tokenType }) => !tokenType || tokenType.toLowerCase().includes('input'))
  const counted = inputs.length > 0 ? inputs : buckets
  return {
    failure,
    result: {
      agentId: 'gemini',
      account: { plan: planOf(tier.currentTier?.id ?? tier.userTier) },
      usageWindows: [...toWindow('Pro', counted), ...toWindow('Flash', counted)],
      fetchedAt: Date.now(),
      dashboardUrl: 'https://aistudio.google.com',
      statusPageUrl: 'https://status.cloud.google.com',
    },
  }
}
