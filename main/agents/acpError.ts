import type { ACPErrorInstance, ACPErrorType } from '#shared/agents/acpError.ts'

interface ACPErrorDetails { recoverable?: boolean, originalError?: unknown }

export class ACPError extends Error implements ACPErrorInstance {
  type: ACPErrorType
  recoverable: boolean
  originalError?: unknown

  constructor(type: ACPErrorType, message: string, { recoverable = false, originalError }: ACPErrorDetails = {}) {
    super(message)
    this.type = type
    this.recoverable = recoverable
    this.originalError = originalError
  }
}

/** The session is not open here, or the agent does not know it any more. */
export class SessionGoneError extends ACPError {
  constructor(message: string, originalError?: unknown) {
    super('SESSION_ERROR', message, { recoverable: true, originalError })
  }
}

export const METHOD_NOT_FOUND = -32601
export const INVALID_PARAMS = -32602

const TYPES: Record<number, ACPErrorType> = {
  // Not signed in: the protocol's own code, and that of older agents.
  [-32000]: 'AUTHENTICATION_FAILED',
  [-32001]: 'AUTHENTICATION_FAILED',
  [-32002]: 'SESSION_ERROR',
  [-32003]: 'TIMEOUT',
  [-32603]: 'AGENT_ERROR',
}

interface WireError { code?: number, message?: string, data?: unknown }

/** Many agents say "Internal error" and put the cause beside it. */
function causeOf({ data }: WireError): string | undefined {
  const details = typeof data === 'object' && data !== null && 'details' in data ? data.details : data
  return typeof details === 'string' && details.trim() ? details.trim() : undefined
}

export function errorFromAgent(error: WireError): ACPError {
  const type = TYPES[error.code ?? 0] ?? 'PROTOCOL_ERROR'
  return new ACPError(type, causeOf(error) ?? error.message ?? 'The agent gave no reason', { recoverable: type === 'TIMEOUT', originalError: error })
}

/** An old session counts as gone when its agent was reached and is signed in, but refuses to open it. */
export function asGone(error: unknown): never {
  const isRefusal = error instanceof ACPError && ['SESSION_ERROR', 'AGENT_ERROR', 'PROTOCOL_ERROR'].includes(error.type)
    && ((error.originalError as WireError | undefined)?.code ?? 0) < 0
  throw isRefusal ? new SessionGoneError(error.message, error.originalError) : error
}

export function hasErrorCode(error: unknown, code: number): boolean {
  return error instanceof ACPError && (error.originalError as WireError | undefined)?.code === code
}
