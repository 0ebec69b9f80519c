import { Packr } from 'msgpackr'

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

  return {
    send(frame: Sent) {
      const bytes = packr.pack(frame) as Uint8Array<ArrayBuffer>
      if (bytes.length <= PIECE_SIZE)
        return sendMessage(bytes)
      // The packer would go on writing small frames behind a large one and so keep it in memory.
      packr.useBuffer(newPackerMemory())
      sendMessage(String(bytes.length))
      for (let start = 0; start < bytes.length; start += PIECE_SIZE)
        sendMessage(bytes.subarray(start, start + PIECE_SIZE))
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
