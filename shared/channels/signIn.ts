export interface SsoLoginPayload {
  issuerUrl: string
  clientId: string
  loginEmail: string
  authorizationParams?: Record<string, string>
}

export interface SignInRequests {
  /** Opens the authorisation page in the system's browser and answers its address. */
  'sso/login': (payload: SsoLoginPayload) => string
  'sso/logout': () => void
  'sso/getUser': () => null | undefined
  'sso/getAccessToken': () => null | undefined
}

export interface SignInEvents {
  /** Null after signing out and after a sign-in that failed. */
  'sso-status-changed': unknown
}
