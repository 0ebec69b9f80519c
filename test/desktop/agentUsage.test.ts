import type { StandIn } from '../world/standIn.ts'
import { mkdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest'
import { createProviderStatus } from '#main/agents/usage/providerStatus.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { sendJson, startStandIn } from '../world/standIn.ts'
import { log } from './agentsClient.ts'

const fetchStatus = createProviderStatus(log)
const days = (count: number) => new Date(Date.now() - count * 86_400_000).toISOString()
const asked: string[] = []
/** What the services answer, by the end of their addresses. */
let answers: Record<string, object | number> = {}
let services: StandIn

function keep(file: string, content: object | string) {
  const path = join(homedir(), file)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content), { mode: 0o600 })
  return path
}

beforeAll(async () => {
  services = await startStandIn(({ path, headers }, response) => {
    const name = path.split(/[/:]/).at(-1)!
    asked.push([name, headers.authorization].filter(Boolean).join(' '))
    const answer = answers[name] ?? 500
    typeof answer === 'number' ? sendJson(response, {}, answer) : sendJson(response, answer)
  })
  overrideAddresses({ openAiLogin: services.address, codexUsage: services.address, googleLogin: services.address, geminiUsage: services.address })
})
beforeEach(() => void asked.splice(0))
afterAll(() => services.stop())

it('tells what is left for Codex, and renews an old login for its program, too', async () => {
  expect(await fetchStatus('codex')).toMatchObject({ status: 401 })
  const claims = Buffer.from(JSON.stringify({ email: 'a@b.c', name: 'Ann' })).toString('base64url')
  const path = keep('.codex/auth.json', { auth_mode: 'chatgpt', other: 1, last_refresh: days(9), tokens: { access_token: 'old', refresh_token: 'r1', id_token: `x.${claims}.y`, account_id: 'acc' } })
  answers = { token: { access_token: 'new', refresh_token: 'r2' }, usage: { plan_type: 'plus', rate_limit: { primary_window: { used_percent: 42.6, limit_window_seconds: 18_000, reset_at: 0 } } } }
  const [first, second] = await Promise.all([fetchStatus('codex'), fetchStatus('codex')])
  expect(first).toMatchObject({ status: 200, data: { account: { plan: 'Plus', email: 'a@b.c', organizationName: 'Ann' }, usageWindows: [{ label: 'Session', utilization: 43, resetsAt: null, windowDurationMins: 300 }] } })
  expect(second).toBe(first)
  expect(asked).toEqual(['token', 'usage Bearer new'])
  expect(JSON.parse(readFileSync(path, 'utf8'))).toMatchObject({ other: 1, tokens: { access_token: 'new', refresh_token: 'r2', account_id: 'acc' } })
  expect(statSync(path).mode & 0o777).toBe(0o600)

  answers = { usage: 429 }
  expect(await fetchStatus('codex')).toMatchObject({ status: 429, message: 'OpenAI usage API returned 429.', data: { account: { plan: 'chatgpt' }, usageWindows: [] } })
  expect(asked.at(-1)).toBe('usage Bearer new')

  keep('.codex/auth.json', '{ "tokens": secret')
  expect((await fetchStatus('codex')).message).not.toContain('secret')
})

it('tells what is left for Gemini by its most used models', async () => {
  keep('.gemini/oauth_creds.json', { access_token: 'old', refresh_token: 'r', client_id: 'i', client_secret: 's', expiry_date: Date.now() + 30_000 })
  answers = {
    token: { access_token: 'new', expires_in: 3600 },
    loadCodeAssist: { currentTier: { id: 'free-tier' }, cloudaicompanionProject: 'p' },
    retrieveUserQuota: { buckets: [{ modelId: 'gemini-2.5-pro', tokenType: 'INPUT', remainingFraction: 0.25 }, { modelId: 'gemini-2.5-pro', tokenType: 'OUTPUT', remainingFraction: 0.1 }, { modelId: 'gemini-2.5-flash', remainingFraction: 0.9 }] },
  }
  expect(await fetchStatus('gemini')).toMatchObject({ status: 200, data: { account: { plan: 'Free' }, usageWindows: [{ label: 'Pro', utilization: 75 }, { label: 'Flash', utilization: 10 }] } })
  answers = { loadCodeAssist: 403 }
  expect(await fetchStatus('gemini')).toMatchObject({ status: 403, message: 'Gemini tier API returned 403.', data: { usageWindows: [] } })
  expect(asked.filter(name => name === 'token')).toHaveLength(1)

  keep('.gemini/settings.json', { security: { auth: { selectedType: 'vertex-ai' } } })
  expect(await fetchStatus('gemini')).toMatchObject({ status: 401 })
})
