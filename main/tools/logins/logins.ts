/*
 * Ties the parts of the login code together and offers them as one object for sessions and for the
 * user's own actions. Everything works on the shared `basics`: the store holds what outlasts a
 * restart, while `running` and the listeners live only in memory. Several methods therefore look
 * at both, since a stored login may have been begun by a process that has ended.
 */
import type { OAuthAnswer, OAuthState, SessionServerConfig } from '#shared/channels/tools.ts'
import type { McpServerConfig } from '#shared/tools/mcpServerConfig.ts'
import type { LoginBasics } from './loginBasics.ts'
import { describeError } from '#shared/tools/describeError.ts'
import { beginLogin } from './beginLogin.ts'
import { checkLogin } from './checkLogin.ts'
import { listenForLogins } from './listenForLogins.ts'
import { loginTimes } from './loginBasics.ts'
import { loginForSession } from './loginForSession.ts'
import { createLoginProvider } from './loginProvider.ts'
import { ALL_RECORDS, endpointOf, recordsOf } from './loginRecords.ts'

type LoginsOptions = Pick<LoginBasics, 'secrets' | 'openLink' | 'log'> & Partial<Pick<LoginBasics, 'times'>>

/**
 * `providerFor` yields undefined where no login is to be sought; this type leaves that case out.
 */
export type ServerLogin = NonNullable<Awaited<ReturnType<Logins['providerFor']>>>
export type Logins = ReturnType<typeof createLogins>

/** Gets, keeps and renews the logins of tool servers. */
export function createLogins({ secrets, openLink, log, times = loginTimes }: LoginsOptions) {
  const { listenFor, stop } = listenForLogins(log)
  // Providers enter themselves here when they open the browser and leave when tokens are saved, so
  // this must be the same map that `basics` hands to them.
  const running: LoginBasics['running'] = new Map()
  const basics: LoginBasics = { secrets, openLink, log, times, running, listenFor }

  async function status(config: McpServerConfig) {
    const records = recordsOf(secrets, endpointOf(config))
    // Tells only whether a verifier is stored, not what it is.
    return { status: 200, body: { lastAuthUrl: await records.get('lastAuthUrl'), hasVerifier: !!await records.get('pkce') } }
  }

  async function reopen(config: McpServerConfig): Promise<OAuthAnswer> {
    const { body: { lastAuthUrl } } = await status(config)
    // A login that was begun before the program's last start can no longer return here.
    if (!lastAuthUrl || !running.has(endpointOf(config)))
      return beginLogin(basics, config)
    // Shows the same address with the same state again. The pending time is not renewed, so it
    // still counts from the first opening.
    openLink(lastAuthUrl)
    return { status: 200, message: 'Authorization URL reopened' }
  }

  async function finish(config: McpServerConfig, code: string): Promise<OAuthAnswer & { state: OAuthState }> {
    const endpoint = endpointOf(config)
    const records = recordsOf(secrets, endpoint)
    const begun = running.get(endpoint)
    // After a restart `running` is empty, but a stored `ctx` is enough to go on.
    if (!begun && !await records.get('ctx'))
      return { status: 400, message: 'No authorization context available', state: 'incomplete' }
    try {
      // Services take a code only under the address that the login was begun with.
      const redirectUrl = URL.parse(await records.get('lastAuthUrl') ?? '')?.searchParams.get('redirect_uri') ?? undefined
      // The provider that began the login has its verifier in memory. A new one falls back to the
      // stored verifier and takes the redirect address from the stored link instead of starting a
      // listener.
      const result = await (begun ?? createLoginProvider(basics, config, { redirectUrl })).complete(code)
      if (result.kind === 'authorized')
        return { status: 200, message: 'Authorization completed', state: 'authorized' }
      // A denied login gives 403 and `incomplete`, a further redirect 200 and `in_flight`, and an
      // unverified one 200 and `incomplete`.
      return { status: result.kind === 'denied' ? 403 : 200, message: result.message, state: result.kind === 'redirect' ? 'in_flight' : 'incomplete' }
    }
    catch (error) {
      log.warn('The code of a login was refused: %s', describeError(error))
      return { status: 500, message: describeError(error), state: 'incomplete' }
    }
  }

  async function reset(config: McpServerConfig): Promise<OAuthAnswer> {
    const endpoint = endpointOf(config)
    // With the entry and the records gone, `reopen` begins a new login, and `finish` answers 400
    // until one has been started.
    running.delete(endpoint)
    await recordsOf(secrets, endpoint).remove(...ALL_RECORDS)
    return { status: 200, message: 'Authorization state cleared' }
  }

  return {
    providerFor: (config: SessionServerConfig) => loginForSession(basics, config),
    authorize: (config: McpServerConfig) => beginLogin(basics, config),
    status,
    reopen,
    finish,
    reset,
    check: (config: McpServerConfig) => checkLogin(basics, config),
    stop,
  }
}
