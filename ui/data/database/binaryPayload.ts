/** Bytes that came over the bridge, in whichever form they arrived. */
export function normalizeNativeBinaryPayload(payload: unknown): Uint8Array<ArrayBuffer> {
  if (payload instanceof ArrayBuffer)
    return new Uint8Array(payload.slice(0))
  // Covers every typed array and DataView, whose buffer may hold more bytes than the view shows.
  if (ArrayBuffer.isView(payload))
    return copyOfWindow(payload)
  if (Array.isArray(payload))
    return new Uint8Array(payload)
  const record = payload as { data?: unknown, buffer?: unknown, byteLength?: unknown, byteOffset?: number } | null
  if (Array.isArray(record?.data))
    return new Uint8Array(record.data)
  // Takes objects that only resemble a view. With byteOffset 4 and byteLength 3 it copies bytes 4
  // to 6; a missing offset counts as 0.
  if (record?.buffer instanceof ArrayBuffer && typeof record.byteLength === 'number')
    return new Uint8Array(record.buffer.slice(record.byteOffset ?? 0, (record.byteOffset ?? 0) + record.byteLength))
  throw new TypeError('Unsupported native binary payload')
}

/** What a database file can be read from. */
export type DatabaseImportSource = ArrayBuffer | ArrayBufferView | Blob | { arrayBuffer: () => Promise<ArrayBuffer> }

export async function toDatabaseImportBuffer(source: DatabaseImportSource): Promise<ArrayBuffer> {
  if (source instanceof ArrayBuffer)
    return source.slice(0)
  if (ArrayBuffer.isView(source))
    return copyOfWindow(source).buffer
  // The optional chaining lets null and undefined fall through to the TypeError at the end.
  if (typeof (source as Blob | undefined)?.arrayBuffer === 'function')
    return source.arrayBuffer()
  if (source instanceof Blob)
    return new Response(source).arrayBuffer()
  throw new TypeError('Unsupported database import source')
}

/**
 * Handing out view.buffer itself would include bytes outside the window; the buffer of this copy
 * holds exactly byteLength bytes, so callers may pass it on whole.
 */
function copyOfWindow(view: ArrayBufferView): Uint8Array<ArrayBuffer> {
  const copy = new Uint8Array(view.byteLength)
  copy.set(new Uint8Array(view.buffer, view.byteOffset, view.byteLength))
  return copy
}
