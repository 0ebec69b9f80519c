import type { Host } from '#main/host/host.ts'
import type { DesktopArea, NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DeepLinks } from '#main/shell/deepLinks.ts'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { SecureStore } from '#main/shell/secureStore.ts'
import type { SsoLoginPayload } from '#shared/channels/signIn.ts'
import { handleAll } from '#main/shell/channelRegistry.ts'
import { hasAddress } from '#shared/addresses.ts'
import { once } from '#shared/once.ts'

interface SignInAreaOptions {
  secrets: SecureStore
  deepLinks: Pick<DeepLinks, 'onOpen'>
  registerDeepLinks: Host['registerDeepLinks']
  openLink: (address: string) => void
  notifyToWindow: NotifyToWindow
  createLog: (scope: string) => DesktopLogger
}

const CALLBACK_START = 'vorn://sso/callback?'

/** The user's account at the maker's service. */
export function createSignInArea({ secrets, deepLinks, registerDeepLinks, openLink, notifyToWindow, createLog }: SignInAreaOptions): DesktopArea {
  const log = createLog('sso')
  const isOffered = hasAddress('accountApi') && hasAddress('webApp')

  const services = once(async () => {
    const [{ createAccountSession }, { createSignIn }] = await Promise.all([import('./accountSession.ts'), import('./signIn.ts')])
    const session = createAccountSession(secrets)
    return { session, signIn: createSignIn({ openLink, notifyToWindow, beginSession: session.begin, log }) }
  })

  // Registers at each start, because the system keeps the command of the version that runs.
  let registration: Promise<boolean> | undefined
  const canSignIn = async () => isOffered && await (registration ??= registerDeepLinks('vorn').catch((error) => {
    log.error('The browser cannot come back from a sign-in:', error)
    registration = undefined
    return false
  }))

  /** A sign-in link may have started the program: it is handled only once a page can be told the outcome. */
  let isListening = false
  async function canPageSignIn(): Promise<boolean> {
    const isPossible = await canSignIn()
    if (isPossible && !isListening) {
      isListening = true
      deepLinks.onOpen((address) => {
        if (address.startsWith(CALLBACK_START))
          void services().then(({ signIn }) => signIn.finish(address))
      })
    }
    return isPossible
  }

  async function login(payload: SsoLoginPayload): Promise<string> {
    if (!await canPageSignIn())
      throw new Error('The browser cannot come back to the program on this system.')
    return (await services()).signIn.login(payload)
  }

  async function signOut() {
    const { session, signIn } = await services()
    signIn.forget()
    await session.end()
    notifyToWindow('sso-status-changed', null)
  }

  return {
    register: channels => handleAll(channels, {
      'sso/canSignIn': canPageSignIn,
      'sso/login': login,
      'sso/cancelLogin': async () => (await services()).signIn.forget(),
      'sso/logout': signOut,
      'sso/getUser': () => null,
      'sso/getAccessToken': () => null,
      'account:getSession': async () => isOffered ? (await services()).session.read() : undefined,
      'account:readAnswers': async () => (await services()).session.readAnswers(),
      'account:keepAnswers': async kept => (await services()).session.keepAnswers(kept),
    }),
    async init() {
      await canSignIn()
    },
    clearData: signOut,
  }
}
