import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js'
import type { DesktopLogger } from '#main/shell/log/desktopLogger.ts'
import type { SecureStore } from '#main/shell/secureStore.ts'
import type { Completion } from './completeLogin.ts'
import type { LoginListener } from './loginListener.ts'
import type { LoginRecords } from './loginRecords.ts'

export const loginTimes = {
  /** How long a login counts as under way after its start. */
  pending: 30_000,
  verify: 8000,
  /** For each answer that a login needs before the browser opens. */
  begin: 20_000,
}

export interface LoginProvider extends OAuthClientProvider {
  /** The server asked for a login. */
  isWanted: () => boolean
  complete: (code: string) => Promise<Completion>
}

/** What the logins of all servers share. */
export interface LoginBasics {
  secrets: SecureStore
  /** Shows a web address in the user's browser. */
  openLink: (address: string) => void
  log: DesktopLogger
  times: typeof loginTimes
  /** By server: the login that was begun last. It knows its own verifier, whatever happens to the stored one. */
  running: Map<string, LoginProvider>
  listenFor: (endpoint: string, records: LoginRecords) => Promise<LoginListener>
}
