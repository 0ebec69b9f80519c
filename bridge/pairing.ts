/*
 * Gives the page one function for each pairing channel, all built by the same wrapper around
 * `request`. The desktop process answers with a result object, which is unpacked here: a success
 * yields its value, a failure is thrown as an error.
 */
import type { HalyxFailure, HalyxIpcResult } from '#shared/channels/pairing.ts'
import type { DesktopPairing } from '#shared/desktopApi.ts'
import { HALYX_IPC_CHANNELS } from '#shared/channels/pairing.ts'

/**
 * Carries `code` and `status` beside the message, so that callers can tell failures apart without
 * reading the text.
 */
class HalyxClientError extends Error {
  override readonly name = 'HalyxClientError'
  readonly code: string
  readonly status?: number

  constructor({ code, message, status }: HalyxFailure) {
    super(message)
    this.code = code
    if (status !== undefined)
      this.status = status
  }
}

export function createPairing(request: (channel: string, args: unknown[]) => Promise<unknown>): DesktopPairing {
  function call(channel: string) {
    // `Promise<never>` fits whatever result type `DesktopPairing` declares for a method.
    return async (argument?: unknown): Promise<never> => {
      const answer = await request(channel, [argument]) as HalyxIpcResult<never>
      // A rejection of `request` itself does not come this far and reaches the caller unchanged,
      // without a `code`.
      if (answer.ok !== true)
        throw new HalyxClientError(answer.error)
      return answer.value
    }
  }
  return {
    detect: call(HALYX_IPC_CHANNELS.DETECT_RUNTIME),
    createPairingRequest: call(HALYX_IPC_CHANNELS.CREATE_PAIRING_REQUEST),
    finishPairing: call(HALYX_IPC_CHANNELS.FINISH_PAIRING),
    cancelPairing: call(HALYX_IPC_CHANNELS.CANCEL_PAIRING),
    getAccessToken: call(HALYX_IPC_CHANNELS.GET_ACCESS_TOKEN),
    setAccessToken: call(HALYX_IPC_CHANNELS.SET_ACCESS_TOKEN),
    revokeAccessToken: call(HALYX_IPC_CHANNELS.REVOKE_ACCESS_TOKEN),
    clearAccessToken: call(HALYX_IPC_CHANNELS.CLEAR_ACCESS_TOKEN),
  }
}
