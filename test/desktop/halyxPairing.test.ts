import type { Caller } from '#main/shell/channelRegistry.ts'
import type { PairingRequests } from '#shared/channels/pairing.ts'
import type { Halyx } from '../world/halyx.ts'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import { createPairingArea } from '#main/cloud/pairingArea.ts'
import { pairingClientName } from '#main/cloud/pairingSessions.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { HALYX_CODE, startHalyx } from '../world/halyx.ts'
import { memorySecrets } from './memorySecrets.ts'
import { silentPage } from './silentPage.ts'

const scope = { workspaceId: 'büro' }
const logLine = vi.fn()
const log = Object.fromEntries(['error', 'warn', 'info', 'verbose', 'debug', 'silly', 'log'].map(level => [level, logLine])) as never

let server: Halyx
let stored: Map<string, string>
let area: ReturnType<typeof createPairingArea>
let channels: ReturnType<typeof createChannelRegistry>

async function serve(options?: Parameters<typeof startHalyx>[0]): Promise<Halyx> {
  const started = await startHalyx(options)
  onTestFinished(started.stop)
  overrideAddresses({ halyxServer: started.address })
  return server = started
}

function ask<C extends keyof PairingRequests>(channel: C, argument: Parameters<PairingRequests[C]>[0], page: Caller = silentPage()) {
  return channels.answer(page, channel, [argument]) as Promise<ReturnType<PairingRequests[C]>>
}

async function begin(page?: Caller): Promise<string> {
  const answer = await ask('halyx:createPairingRequest', { workspaceName: 'Lab' }, page)
  if (!answer.ok)
    throw new Error(answer.error.code)
  expect(answer.value).toMatchObject({ code: HALYX_CODE, baseUrl: server.address })
  return answer.value.sessionId
}

const callback = () => server.requests.findLast(({ path }) => path === '/v1/pairing-requests')!.body.callbackUrl as string
const isListening = () => fetch(callback()).then(() => true, () => false)
const failure = (code: string) => ({ ok: false, error: { code } })

beforeEach(() => {
  stored = new Map()
  logLine.mockClear()
  area = createPairingArea({ secrets: memorySecrets(stored), createLog: () => log })
  channels = createChannelRegistry()
  area.register(channels)
})
afterEach(() => area.stop?.())

it('pairs with the server once its user agrees, and ends the pairing there', async () => {
  await serve()
  expect(await ask('halyx:detectRuntime', undefined)).toMatchObject({ ok: true, value: { version: '0.5.2' } })
  const sessionId = await begin()
  expect(server.requests.at(-1)!.body).toMatchObject({ clientName: 'Vorn Studio — Lab', clientId: 'ZideZarezi' })
  const waiting = ask('halyx:finishPairing', sessionId)
  expect(await ask('halyx:finishPairing', sessionId)).toMatchObject(failure('HALYX_PAIRING_ALREADY_WAITING'))

  // Other programs of this machine may call the address, too, but are refused.
  expect(await server.answerPairing({ state: 'guessed' })).toBe(400)
  expect(await server.answerPairing({ requestId: 'pair_0123456789abcdef' })).toBe(400)
  expect((await fetch(`${callback()}?x`, { method: 'POST' })).status).toBe(404)
  await fetch(callback(), { method: 'POST', body: 'x'.repeat(65 * 1024) }).catch(() => {})
  expect(await server.answerPairing()).toBe(204)
  const [token] = server.tokens
  expect(await waiting).toMatchObject({ ok: true, value: { token, runtimeBaseUrl: server.address, scope: 'local' } })
  expect(await isListening()).toBe(false)

  expect(await ask('halyx:setAccessToken', { ...scope, token: token! })).toMatchObject({ ok: true })
  expect(await ask('halyx:getAccessToken', scope)).toEqual({ ok: true, value: token })
  expect(await ask('halyx:revokeAccessToken', { ...scope, baseUrl: '' })).toEqual({ ok: true, value: { revoked: true, supported: true } })
  expect(server.tokens.size).toBe(0)
  // Revoking a token that the server no longer knows succeeds, too.
  expect(await ask('halyx:revokeAccessToken', { ...scope, baseUrl: '' })).toMatchObject({ value: { revoked: true } })
  await ask('halyx:clearAccessToken', scope)
  expect(stored.size).toBe(0)
  expect(JSON.stringify(logLine.mock.calls)).not.toContain(token)
})

describe('a pairing that fails leaves nothing open', () => {
  it.each([
    ['the user refuses', 'HALYX_PAIRING_DENIED', () => server.denyPairing()],
    ['it is cancelled', 'HALYX_PAIRING_CANCELLED', (id: string) => ask('halyx:cancelPairing', id)],
    ['the program quits', 'HALYX_PAIRING_CANCELLED', () => area.stop?.()],
    ['the token is no token', 'HALYX_INVALID_PAIRING_RESPONSE', () => server.answerPairing({ token: 'vorn_hlx_short' })],
    ['the server lends other machines', 'HALYX_INVALID_PAIRING_RESPONSE', () => server.answerPairing({ runtimeBaseUrl: 'http://192.168.1.2:47300' })],
  ])('when %s', async (_, code, happen) => {
    await serve()
    const sessionId = await begin()
    const waiting = ask('halyx:finishPairing', sessionId)
    await happen(sessionId)
    expect(await waiting).toMatchObject(failure(code))
    expect(await isListening()).toBe(false)
    expect(server.tokens.size).toBe(0)
  })

  it('when the page goes away', async () => {
    await serve()
    const gone = new AbortController()
    await begin({ ...silentPage(), gone: gone.signal })
    gone.abort()
    expect(await isListening()).toBe(false)
  })

  it('when the page goes away with the token that it has not saved', async () => {
    await serve()
    const gone = new AbortController()
    const page = { ...silentPage(), gone: gone.signal }
    for (const isSaved of [true, false]) {
      const waiting = ask('halyx:finishPairing', await begin(page), page)
      await server.answerPairing()
      expect(await waiting).toMatchObject({ ok: true })
      if (isSaved)
        await ask('halyx:setAccessToken', { ...scope, token: [...server.tokens][0]! })
    }
    gone.abort()
    await vi.waitFor(() => expect([...server.tokens]).toEqual([...stored.values()]))
  })

  it.each([{ expiresAt: '2020-01-01T00:00:00Z' }, { code: '482917' }, { id: 'pair_short' }])('when the server answers with %o', async (pairingRequest) => {
    await serve({ pairingRequest })
    await expect(begin()).rejects.toThrow('HALYX_INVALID_PAIRING_RESPONSE')
    expect(await isListening()).toBe(false)
  })
})

it.each([
  ['0.5.1', false],
  ['soon', false],
  ['v0.5.2-beta', true],
  ['0.5.10+build', true],
  ['1.0.0', true],
])('revokes a token at version %s: %s', async (version, revoked) => {
  await serve({ version })
  const token = `vorn_hlx_${'a'.repeat(43)}`
  server.tokens.add(token)
  expect(await ask('halyx:revokeAccessToken', { ...scope, baseUrl: '', token })).toEqual({ ok: true, value: { revoked, supported: revoked } })
  expect(server.tokens.has(token)).toBe(!revoked)
})

it('a token that takes the place of another ends that one at the server', async () => {
  const { tokens } = await serve()
  for (const letter of ['a', 'b', 'b']) {
    const token = `vorn_hlx_${letter.repeat(43)}`
    tokens.add(token)
    await ask('halyx:setAccessToken', { ...scope, token })
  }
  await vi.waitFor(() => expect([...tokens]).toEqual([...stored.values()]))
  expect(await ask('halyx:getAccessToken', scope)).toEqual({ ok: true, value: `vorn_hlx_${'b'.repeat(43)}` })
})

it('needs no server for a workspace that was never paired, and says when one is missing', async () => {
  const { stop, address } = await startHalyx()
  await stop()
  overrideAddresses({ halyxServer: address })
  expect(await ask('halyx:revokeAccessToken', { ...scope, baseUrl: '' })).toEqual({ ok: true, value: { revoked: true, supported: true } })
  expect(await ask('halyx:detectRuntime', '')).toMatchObject(failure('HALYX_NOT_FOUND'))
  expect(await ask('halyx:createPairingRequest', '')).toMatchObject(failure('HALYX_UNAVAILABLE'))
  expect(await ask('halyx:getAccessToken', { workspaceId: ' ' })).toMatchObject(failure('HALYX_INVALID_WORKSPACE'))
})

it.each(['http://192.168.1.2:47300', 'http://user:word@localhost', 'ftp://localhost', 'http://localhost.evil.example'])('asks nobody at %s', async (address) => {
  expect(await ask('halyx:detectRuntime', address)).toMatchObject({ ok: false, error: { message: 'Vorn Halyx URL is invalid.' } })
})

it.each([['revokes', true], ['forgets', false]])('%s all tokens when the user\'s data are cleared, server runs: %s', async (_, isRunning) => {
  const { tokens, stop } = await serve()
  stored.set('mcp.oauth:x', 'y')
  for (const letter of ['a', 'b']) {
    const token = `vorn_hlx_${letter.repeat(43)}`
    tokens.add(token)
    await ask('halyx:setAccessToken', { workspaceId: letter, token })
  }
  if (!isRunning)
    await stop()
  await area.clearData?.()
  expect(tokens.size).toBe(isRunning ? 0 : 2)
  expect([...stored.keys()]).toEqual(['mcp.oauth:x'])
})

it.each([
  ['\u0007 \n', 'Vorn Studio'],
  [' My\n\u0000 lab ', 'Vorn Studio — My lab'],
  ['ü'.repeat(100), `Vorn Studio — ${'ü'.repeat(32)}`],
  [`a${'😀'.repeat(20)}`, `Vorn Studio — a${'😀'.repeat(15)}`],
])('names the workspace %j to the server', (workspaceName, name) => {
  expect(pairingClientName(workspaceName)).toBe(name)
})
