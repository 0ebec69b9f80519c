/*
 * Plays the sign-in through the browser against a local account service. A call of start stands
 * for one run of the program, visit for the user in the browser, and comeBack for the link that
 * hands the result back, after which the area reports the outcome to the page as events. Secrets
 * lie in stored, outside start, so a second start in the same test shows what survives a restart.
 * Service, stored, opened and events are new before each test.
 */
import type { AccountSession } from '#shared/channels/signIn.ts'
import type { StandIn } from '../world/standIn.ts'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { createSignInArea } from '#main/cloud/signInArea.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { createDeepLinks } from '#main/shell/deepLinks.ts'
import { overrideAddresses } from '#shared/addresses.ts'
import { MEMBER, startAccountService } from '../world/accountService.ts'
import { sendJson, startStandIn } from '../world/standIn.ts'
import { memorySecrets } from './memorySecrets.ts'
import { silentPage } from './silentPage.ts'

const logLine = vi.fn()
/**
 * All levels share one mock, so a test can search everything that was logged, whatever its level.
 */
const log = Object.fromEntries(['error', 'warn', 'info', 'verbose', 'debug', 'silly', 'log'].map(level => [level, logLine])) as never

let service: StandIn
let stored: Map<string, string>
let opened: string[]
let events: [channel: string, payload: unknown][]

/** A program that was just started. */
async function start({ canReturn = true } = {}) {
  const channels = createChannelRegistry()
  const deepLinks = createDeepLinks()
  const area = createSignInArea({
    secrets: memorySecrets(stored),
    deepLinks,
    // Tells the area whether links can lead from the browser back to this program.
    registerDeepLinks: async () => canReturn,
    openLink: address => opened.push(address),
    notifyToWindow: (channel, payload) => events.push([channel, payload]),
    createLog: () => log,
  })
  area.register(channels)
  await area.init?.()
  const ask = async (channel: string, ...args: unknown[]) => channels.answer(silentPage(), channel, args)
  return {
    area,
    ask,
    openLink: deepLinks.open,
    // The changes come last and replace the defaults. The result is the address that was opened in
    // the browser.
    login: (changes = {}) => ask('sso/login', { issuerUrl: `${service.address}/oidc/`, clientId: 'vorn', loginEmail: MEMBER, ...changes }) as Promise<string>,
    /** Opens the link by which the browser returns to the program, and waits for the page's events. */
    async comeBack(link: string) {
      // Emptied before the link is opened, so that the result holds only what this link caused.
      events = []
      deepLinks.open(link)
      await vi.waitFor(() => expect(events).not.toEqual([]))
      return events
    },
  }
}

/** The user signs in, and the web program's page passes the answer on. */
async function visit(address: string): Promise<string> {
  // The redirect leads to a host that does not exist, so it is read from the header and not
  // followed.
  const location = (await fetch(address, { redirect: 'manual' })).headers.get('location')!
  expect(location).toMatch(/^https:\/\/app\.northwind\.test\/sso\/callback\?.*state=desktop%3A/)
  return location.replace('https://app.northwind.test', 'vorn:/')
}

/**
 * A failed sign-in gives two events in this order: the reason, then a status without a session.
 */
const failed = (message: string) => [['sso:backendError', { message }], ['sso-status-changed', null]]

beforeEach(async () => {
  service = await startAccountService()
  // Set anew for each test, since some tests below change the addresses. The slash at the end of
  // webApp must not be doubled in the callback address, which visit checks.
  overrideAddresses({ accountApi: `${service.address}/api`, webApp: 'https://app.northwind.test/' })
  stored = new Map()
  opened = []
  events = []
  logLine.mockClear()
})
afterEach(() => service.stop())

it('signs in through the browser until the user signs out', async () => {
  const program = await start()
  const address = await program.login({ authorizationParams: { prompt: 'login', scope: '' } })
  expect(opened).toEqual([address])
  // The empty scope is replaced by the usual one, while prompt is passed on as given.
  expect(Object.fromEntries(new URL(address).searchParams)).toMatchObject({ tenant: '1', client_id: 'vorn', response_type: 'code', scope: 'openid profile email', prompt: 'login' })

  // Any web page can open a link with a guessed state.
  expect(await program.comeBack('vorn://sso/callback?code=x&state=desktop:guessed')).toEqual(failed('Invalid state parameter. Possible CSRF attack.'))
  // The guessed state has not used up the attempt: the same login still succeeds.
  const link = await visit(address)
  expect(await program.comeBack(link)).toEqual([['sso:backendSuccess', { accessToken: expect.any(String), role: 'member' }]])
  const session = await program.ask('account:getSession')
  expect(session).toEqual(events[0]![1])
  // A link works once. The success has cleared the state, so opening it again finds no login under
  // way.
  expect(await program.comeBack(link)).toEqual(failed('No state found in auth provider. Login flow not started?'))
  expect(JSON.stringify(logLine.mock.calls)).not.toContain(new URL(link).searchParams.get('code'))

  // Shares only the stored secrets with the first run, and has the session without a new login.
  const later = await start()
  expect(await later.ask('account:getSession')).toEqual(session)
  const kept = { accessToken: (session as AccountSession).accessToken, answers: { profile: { name: 'Mira' } } }
  await later.ask('account:keepAnswers', kept)
  // Answers under another access token are ignored, so the ones kept before must still be there on
  // the next line.
  await later.ask('account:keepAnswers', { accessToken: 'of somebody else', answers: {} })
  expect(await later.ask('account:readAnswers')).toEqual(kept.answers)
  // The page may not know yet that the user has signed out.
  await Promise.all([later.ask('account:keepAnswers', kept), later.ask('sso/logout')])
  // With the session gone, the old token must not bring anything back into the store.
  await later.ask('account:keepAnswers', kept)
  expect(await later.ask('account:getSession')).toBeUndefined()
  expect(stored.size).toBe(0)
})

it('lets only the newest attempt in, and asks the provider once where that is', async () => {
  const program = await start()
  const cancelled = await program.login()
  await program.ask('sso/cancelLogin')
  expect(await program.comeBack(await visit(cancelled))).toEqual(failed('No state found in auth provider. Login flow not started?'))

  // The elements are awaited in turn, so the second login starts after the first and takes its
  // place.
  const [old, newest] = [await program.login(), await program.login()]
  // The old link must fail without ending the newest attempt, which succeeds right after.
  expect(await program.comeBack(await visit(old))).toEqual(failed('Invalid state parameter. Possible CSRF attack.'))
  expect(await program.comeBack(await visit(newest))).toMatchObject([['sso:backendSuccess', {}]])
  // Three logins in this run, but the provider's description was fetched once.
  expect(service.requests.filter(({ path }) => path.includes('.well-known'))).toHaveLength(1)
})

it.each(['sso/cancelLogin', 'sso/logout'])('an answer that comes after %s signs nobody in', async (channel) => {
  const program = await start()
  const link = await visit(await program.login())
  // Resolves with a function that sends the reply, so the test decides when the account service
  // answers.
  const asked = Promise.withResolvers<() => void>()
  const slow = await startStandIn((_, response) => asked.resolve(() => sendJson(response, { accessToken: 'late', role: 'member' })))
  onTestFinished(slow.stop)
  overrideAddresses({ accountApi: slow.address, webApp: 'https://app.northwind.test' })
  program.openLink(link)
  // The area has asked by now, so the cancel or logout falls between question and answer.
  const answer = await asked.promise
  await program.ask(channel)
  answer()
  // That nothing happens cannot be waited for, so the late answer gets 100 ms to do harm.
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(stored.size).toBe(0)
  // Status changes are left out, as signing out may send one; neither a success nor an error may
  // appear.
  expect(events.filter(([name]) => name !== 'sso-status-changed')).toEqual([])
})

it('a link that has started the program waits for a page that can hear how its sign-in ends', async () => {
  const program = await start()
  program.openLink('vorn://sso/callback?code=x&state=desktop:1')
  await new Promise(resolve => setTimeout(resolve, 100))
  expect(events).toEqual([])
  // The first question from a page shows that somebody listens, and releases the waiting link. It
  // then fails because this run has started no login.
  await program.ask('sso/canSignIn')
  await vi.waitFor(() => expect(events).toEqual(failed('No state found in auth provider. Login flow not started?')))
})

it('tells what the account service or the provider has against it', async () => {
  const program = await start()
  expect(await program.comeBack(await visit(await program.login({ loginEmail: 'stranger@northwind.test' })))).toEqual(failed('Northwind has no member with this e-mail.'))
  const state = new URL(await program.login()).searchParams.get('state')!
  // The link carries both an error and a code; the error must win, even though the state is right.
  expect(await program.comeBack(`vorn://sso/callback?${new URLSearchParams({ state, error: 'access_denied', code: 'x' })}`)).toEqual(failed('Auth callback error: access_denied'))
  // Without '/oidc/' the issuer has no description at all, whereas '/elsewhere' has one that lacks
  // the needed addresses.
  await expect(program.login({ issuerUrl: service.address })).rejects.toThrow('Failed to fetch discovery doc: Not Found')
  await expect(program.login({ issuerUrl: `${service.address}/elsewhere` })).rejects.toThrow('does not say where')
  expect(stored.size).toBe(0)
})

it('opens no browser that could not come back, and asks nobody where there is no account service', async () => {
  const cut = await start({ canReturn: false })
  expect(await cut.ask('sso/canSignIn')).toBe(false)
  await expect(cut.login()).rejects.toThrow('cannot come back')
  // From here on no account service is configured, so signing in is impossible although links
  // could lead back.
  overrideAddresses({})
  const alone = await start()
  expect(await alone.ask('sso/canSignIn')).toBe(false)
  await expect(alone.login()).rejects.toThrow('cannot come back')
  // The refusals came before any side effect: no browser was opened and the service saw no
  // request.
  expect([opened, service.requests]).toEqual([[], []])
})
