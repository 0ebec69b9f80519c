import { addExtension, Packr } from 'msgpackr'

/** What the page sends: requests await an answer under their id, messages do not. */
export type PageFrame
  = | [kind: 'request', id: number, channel: string, args: unknown[]]
    | [kind: 'message', channel: string, args: unknown[]]

export type DesktopFrame
  = | [kind: 'answer', id: number, value: unknown]
    | [kind: 'failure', id: number, message: string]
    | [kind: 'event', channel: string, payload: unknown]

export const BRIDGE_SOCKET_PATH = '/desktop-bridge'

/** Larger frames travel in pieces of this size, after a text message with their length. */
export const PIECE_SIZE = 1 << 20

/** Of the extension in the packer's format that holds a packed value; the byte before its length and type. */
const [PACKED_TYPE, EXTENSION] = [80, 0xC9]

/**
 * A value whose bytes are ready: threads pack what is large, so that the loop only passes it on.
 * As the last part of a frame it goes without a copy. Who receives the frame gets the value itself.
 */
export class PackedValue {
  readonly bytes: Uint8Array<ArrayBuffer>
  constructor(bytes: Uint8Array<ArrayBuffer>) {
    this.bytes = bytes
  }
}

/** In memory of its own, which can be moved to another thread. */
export const packValue = (value: unknown): Uint8Array<ArrayBuffer> => new Uint8Array(new Packr({ moreTypes: true }).pack(value))

export const unpackValue = (bytes: Uint8Array): unknown => new Packr({ moreTypes: true, copyBuffers: true }).unpack(bytes)

addExtension({ Class: PackedValue, type: PACKED_TYPE, pack: ({ bytes }: PackedValue) => bytes, unpack: unpackValue })

/** In Node the packer writes texts with what only a `Buffer` can do. */
const newPackerMemory = () => 'Buffer' in globalThis ? globalThis.Buffer.allocUnsafeSlow(8192) : new Uint8Array(8192)

interface FrameCodecOptions {
  /** Puts one socket message on its way. */
  sendMessage: (message: string | Uint8Array<ArrayBuffer>) => void
  /** Gives received bytes memory of their own, so that their `buffer` holds nothing else. */
  copyBytes?: boolean
}

/** Frames carry records, lists, texts, numbers, undefined, bytes, typed arrays, dates, maps and sets. */
export function createFrameCodec<Sent extends unknown[], Received extends unknown[]>({ sendMessage, copyBytes = false }: FrameCodecOptions) {
  const packr = new Packr({ moreTypes: true, copyBuffers: copyBytes })
  let arriving: { bytes: Uint8Array, filled: number } | undefined

  function sendInPieces(...parts: Uint8Array<ArrayBuffer>[]): void {
    sendMessage(String(parts.reduce((sum, { length }) => sum + length, 0)))
    for (const bytes of parts) {
      for (let start = 0; start < bytes.length; start += PIECE_SIZE)
        sendMessage(bytes.subarray(start, start + PIECE_SIZE))
    }
  }

  /** What stands before the bytes of the packed value at the end of a frame. */
  function startOfFrame(frame: Sent, { bytes }: PackedValue): Uint8Array<ArrayBuffer> {
    const withoutValue = packr.pack([...frame.slice(0, -1), null])
    const start = new Uint8Array(withoutValue.length + 5)
    start.set(withoutValue)
    const view = new DataView(start.buffer)
    view.setUint8(withoutValue.length - 1, EXTENSION)
    view.setUint32(withoutValue.length, bytes.length)
    view.setUint8(withoutValue.length + 4, PACKED_TYPE)
    return start
  }

  return {
    send(frame: Sent) {
      const value = frame.at(-1)
      if (value instanceof PackedValue)
        return sendInPieces(startOfFrame(frame, value), value.bytes)
      const bytes = packr.pack(frame) as Uint8Array<ArrayBuffer>
      if (bytes.length <= PIECE_SIZE)
        return sendMessage(bytes)
      // Otherwise the packer would write small frames behind this large one, and so keep it in memory.
      packr.useBuffer(newPackerMemory())
      sendInPieces(bytes)
    },
    /** The frame that this message completes, if it does. */
    receive(message: string | Uint8Array): Received | undefined {
      if (typeof message === 'string') {
        arriving = { bytes: new Uint8Array(Number(message)), filled: 0 }
        return undefined
      }
      if (!arriving)
        return packr.unpack(message) as Received
      const { bytes } = arriving
      bytes.set(message, arriving.filled)
      arriving.filled += message.length
      if (arriving.filled < bytes.length)
        return undefined
      arriving = undefined
      return packr.unpack(bytes) as Received
    },
  }
}
