import type { NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { AccountSession, SsoLoginPayload } from '#shared/channels/signIn.ts'
import type { SsoExchangePayload } from './accountSession.ts'
import { createHash, randomBytes } from 'node:crypto'
import { addressOf } from '#shared/addresses.ts'
import { createIdentityProviders } from './identityProvider.ts'

/** The web program's callback page hands what begins like this to the program on the user's machine. */
const STATE_START = 'desktop:'
const SCOPES = 'openid profile email'

interface SignInOptions {
  openLink: (address: string) => void
  notifyToWindow: NotifyToWindow
  beginSession: (payload: SsoExchangePayload, signal: AbortSignal) => Promise<AccountSession>
  log: DesktopLogger
}

const randomText = () => randomBytes(32).toString('base64url')

/** Signs the user in through the system's browser. The newest attempt counts. */
export function createSignIn({ openLink, notifyToWindow, beginSession, log }: SignInOptions) {
  const providers = createIdentityProviders()
  let attempt: Omit<SsoExchangePayload, 'code'> & { state: string } | undefined
  /** Grows with each attempt, and when one is given up. */
  let turn = 0
  /** Fires when the user wants no sign-in any more. */
  let givenUp = new AbortController()

  function takeCode(callback: string): SsoExchangePayload {
    const { searchParams } = new URL(callback)
    const [code, state, error] = ['code', 'state', 'error'].map(name => searchParams.get(name))
    if (!attempt)
      throw new Error(error ? `Auth callback error: ${error}` : 'No state found in auth provider. Login flow not started?')
    // Any web page can open such an address, and must not end the running sign-in.
    if (state !== attempt.state)
      throw new Error('Invalid state parameter. Possible CSRF attack.')
    const { state: _, ...proof } = attempt
    attempt = undefined
    if (error)
      throw new Error(`Auth callback error: ${error}`)
    if (!code)
      throw new Error('No code found in callback URL.')
    return { code, ...proof }
  }

  return {
    async login({ issuerUrl, clientId, loginEmail, authorizationParams = {} }: SsoLoginPayload): Promise<string> {
      if (!issuerUrl || !clientId || !loginEmail)
        throw new Error('Missing SSO configuration for login')
      const ownTurn = ++turn
      const loginPage = new URL(await providers.findLoginPage(issuerUrl))
      if (ownTurn !== turn)
        throw new Error('Another sign-in has begun, or this one was cancelled')
      const redirectUri = `${addressOf('webApp')}/sso/callback`
      const begun = { state: STATE_START + randomText(), codeVerifier: randomText(), nonce: randomText(), redirectUri, email: loginEmail }
      attempt = begun
      const parameters = Object.entries({
        client_id: clientId,
        redirect_uri: redirectUri,
        response_type: 'code',
        scope: SCOPES,
        code_challenge: createHash('sha256').update(begun.codeVerifier).digest('base64url'),
        code_challenge_method: 'S256',
        state: begun.state,
        nonce: begun.nonce,
      })
      const wishes = Object.entries(authorizationParams).filter(([, value]) => value)
      for (const [name, value] of [...parameters, ...wishes])
        loginPage.searchParams.set(name, value)
      openLink(loginPage.href)
      return loginPage.href
    },
    /** The browser came back. Its address holds the code, which no log may keep. */
    async finish(callback: string): Promise<void> {
      const { signal } = givenUp
      try {
        notifyToWindow('sso:backendSuccess', await beginSession(takeCode(callback), signal))
        log.info('Signed in')
      }
      catch (error) {
        if (signal.aborted)
          return
        log.error('Failed to handle auth callback:', error)
        notifyToWindow('sso:backendError', { message: (error as Error).message })
        notifyToWindow('sso-status-changed', null)
      }
    },
    forget() {
      turn++
      attempt = undefined
      givenUp.abort()
      givenUp = new AbortController()
    },
  }
}
