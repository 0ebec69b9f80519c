export type ACPErrorType = 'CONNECTION_FAILED' | 'TIMEOUT' | 'AUTHENTICATION_FAILED' | 'SESSION_ERROR' | 'AGENT_ERROR' | 'PROTOCOL_ERROR' | 'CANCELLED'

/** Why something with a coding agent failed, in the form that crosses the bridge. */
export interface ACPErrorInstance {
  type: ACPErrorType
  /** For the user. */
  message: string
  /** Trying again may help. */
  recoverable: boolean
  /** What the agent answered, as it came. */
  originalError?: unknown
}
