import type { BinaryPayload } from '#shared/channels/workspaceStorage.ts'

/** The bytes of a payload, without a copy where it already holds them. */
export function normalizeBinaryPayload(payload: BinaryPayload): Uint8Array {
  if (typeof payload === 'string')
    return Buffer.from(payload, 'utf8')
  if (payload instanceof ArrayBuffer)
    return new Uint8Array(payload)
  if (ArrayBuffer.isView(payload))
    return new Uint8Array(payload.buffer, payload.byteOffset, payload.byteLength)
  if (Array.isArray(payload?.data))
    return Uint8Array.from(payload.data)
  throw new Error('Unsupported binary payload')
}
