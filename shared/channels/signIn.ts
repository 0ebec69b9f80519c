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
  'sso/logout': () => void
  'sso/getUser': () => null | undefined
  'sso/getAccessToken': () => null | undefined
  /** Lasts from one start of the program to the next. */
  'account:getSession': () => AccountSession | undefined
}

export interface SignInEvents {
  /** Null after signing out and after a sign-in that failed. */
  'sso-status-changed': unknown
  'sso:backendSuccess': AccountSession
  'sso:backendError': { message: string }
}
