import type { TokenRevocationResult } from '#shared/channels/pairing.ts'

/** The server may still accept the workspace's token. */
export class HalyxRevokeError extends Error {
  override name = 'HalyxRevokeError'
}

interface Revocation {
  workspaceId: string
  /** Of the paired server; its usual one when empty. */
  baseUrl?: string
  /** Only forgets the token on this device. */
  localOnly?: boolean
  token?: string
}

/** Ends a workspace's pairing with the server product. */
export async function revokeHalyxAccessToken({ workspaceId, baseUrl = '', localOnly = false, token }: Revocation): Promise<TokenRevocationResult> {
  const { halyx } = globalThis.desktopApi!
  let result: TokenRevocationResult = { revoked: false, supported: false }
  if (!localOnly) {
    try {
      result = await halyx.revokeAccessToken({ workspaceId, baseUrl, token })
    }
    catch (cause) {
      throw new HalyxRevokeError((cause as Error).message, { cause })
    }
    if (!result.revoked)
      throw new HalyxRevokeError('Vorn Halyx did not revoke the token.')
  }
  await halyx.clearAccessToken({ workspaceId })
  return result
}
