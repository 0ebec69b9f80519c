export interface SsoLoginPayload {
  issuerUrl: string
  clientId: string
  loginEmail: string
  authorizationParams?: Record<string, string>
}

/** What the account service gives who signs in. The token opens all its other routes. */
export interface AccountSession { accessToken: string, role: string }

export interface SignInRequests {
  /** False if the browser could not return to the program after a login. */
  'sso/canSignIn': () => boolean
  /** Opens the authorisation page in the system's browser and answers its address. */
  'sso/login': (payload: SsoLoginPayload) => string
  /** Drops the sign-in that waits for the browser. A user who is signed in stays so. */
  'sso/cancelLogin': () => void
  'sso/logout': () => void
  'sso/getUser': () => null | undefined
  'sso/getAccessToken': () => null | undefined
  /** Lasts from one start of the program to the next. */
  'account:getSession': () => AccountSession | undefined
  /** What the account service said last, by question. Lasts as long as the session. */
  'account:readAnswers': () => Record<string, unknown>
  /** Ignored unless `accessToken` is that of the present session. */
  'account:keepAnswers': (kept: { accessToken: string, answers: Record<string, unknown> }) => void
}

export interface SignInEvents {
  /** Null after signing out and after a sign-in that failed. */
  'sso-status-changed': unknown
  'sso:backendSuccess': AccountSession
  'sso:backendError': { message: string }
}
