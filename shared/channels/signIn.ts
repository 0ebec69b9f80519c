export interface SsoLoginPayload {
  issuerUrl: string
  clientId: string
  loginEmail: string
  authorizationParams?: Record<string, string>
}

/** What the account service gives who signs in. The token opens all its other routes. */
export interface AccountSession { accessToken: string, role: string }

export interface SignInRequests {
  /** False where the browser could not come back to the program, so that nobody begins in vain. */
  'sso/canSignIn': () => boolean
  /** Opens the authorisation page in the system's browser and answers its address. */
  'sso/login': (payload: SsoLoginPayload) => string
  /** What the browser brings from now on belongs to no sign-in. Leaves who is signed in alone. */
  'sso/cancelLogin': () => void
  'sso/logout': () => void
  'sso/getUser': () => null | undefined
  'sso/getAccessToken': () => null | undefined
  /** Lasts from one start of the program to the next. */
  'account:getSession': () => AccountSession | undefined
  /** What the account service said last, by question. Lasts as long as the session. */
  'account:readAnswers': () => Record<string, unknown>
  /** Only for the session that it belongs to. */
  'account:keepAnswers': (kept: { accessToken: string, answers: Record<string, unknown> }) => void
}

export interface SignInEvents {
  /** Null after signing out and after a sign-in that failed. */
  'sso-status-changed': unknown
  'sso:backendSuccess': AccountSession
  'sso:backendError': { message: string }
}
