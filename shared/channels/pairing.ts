/** Pairing with the server product that runs on the same machine. Without an address it is the usual one. */
export const HALYX_IPC_CHANNELS = {
  DETECT_RUNTIME: 'halyx:detectRuntime',
  CREATE_PAIRING_REQUEST: 'halyx:createPairingRequest',
  FINISH_PAIRING: 'halyx:finishPairing',
  CANCEL_PAIRING: 'halyx:cancelPairing',
  GET_ACCESS_TOKEN: 'halyx:getAccessToken',
  SET_ACCESS_TOKEN: 'halyx:setAccessToken',
  REVOKE_ACCESS_TOKEN: 'halyx:revokeAccessToken',
  CLEAR_ACCESS_TOKEN: 'halyx:clearAccessToken',
} as const

export interface HalyxVersionInfo {
  object: string
  name: string
  version: string
  commit: string
  buildDate: string
  goVersion: string
  platform: string
}

/**
 * `sessionId` is what FINISH_PAIRING and CANCEL_PAIRING take. `requestId` is a separate value that
 * appears again in the grant, so the two must not be swapped.
 */
export interface PairingStart {
  sessionId: string
  requestId: string
  /** Three digits, a hyphen, three digits: the user compares it with the server's window. */
  code: string
  /**
   * Arrives as text and has to be parsed before it is compared with a clock.
   */
  expiresAt: string
  baseUrl: string
}

/**
 * Field names differ from those of SET_ACCESS_TOKEN: `runtimeBaseUrl` here is `baseUrl` there, and
 * the workspace has to be added.
 */
export interface PairingGrant {
  requestId: string
  state: string
  runtimeBaseUrl: string
  token: string
  tokenType: string
  scope: string
}

export interface HalyxTokenScope { workspaceId: string }
/**
 * With two flags, `revoked: false` can be told apart from a server that does not support revoking.
 */
export interface TokenRevocationResult { revoked: boolean, supported: boolean }

export interface HalyxFailure { code: string, message: string, status?: number }
/**
 * Test `ok` first: TypeScript then narrows to either `value` or `error`.
 */
export type HalyxIpcResult<T> = { ok: true, value: T } | { ok: false, error: HalyxFailure }

export interface PairingRequests {
  [HALYX_IPC_CHANNELS.DETECT_RUNTIME]: (baseUrl?: string) => HalyxIpcResult<HalyxVersionInfo>
  /**
   * A handler must accept both forms, a bare string or an object.
   */
  [HALYX_IPC_CHANNELS.CREATE_PAIRING_REQUEST]: (options: string | { baseUrl?: string, workspaceName?: string }) => HalyxIpcResult<PairingStart>
  [HALYX_IPC_CHANNELS.FINISH_PAIRING]: (sessionId: string) => HalyxIpcResult<PairingGrant>
  [HALYX_IPC_CHANNELS.CANCEL_PAIRING]: (sessionId: string) => HalyxIpcResult<void>
  /**
   * `ok: true` with an undefined value is a success without a token, not a failure.
   */
  [HALYX_IPC_CHANNELS.GET_ACCESS_TOKEN]: (scope: HalyxTokenScope) => HalyxIpcResult<string | undefined>
  [HALYX_IPC_CHANNELS.SET_ACCESS_TOKEN]: (grant: HalyxTokenScope & { token: string, baseUrl?: string }) => HalyxIpcResult<void>
  /**
   * `baseUrl` is required here, though optional when a token is set.
   */
  [HALYX_IPC_CHANNELS.REVOKE_ACCESS_TOKEN]: (grant: HalyxTokenScope & { baseUrl: string, token?: string }) => HalyxIpcResult<TokenRevocationResult>
  [HALYX_IPC_CHANNELS.CLEAR_ACCESS_TOKEN]: (scope: HalyxTokenScope) => HalyxIpcResult<void>
}
