import type { DesktopFrame, PageFrame } from '#shared/bridgeFrames.ts'
import { createFrameCodec } from '#shared/bridgeFrames.ts'

const RECONNECT_MS = 1000

interface PendingRequest {
  resolve: (value: unknown) => void
  reject: (reason: Error) => void
}

interface ConnectionOptions {
  address: string
  onEvent: (channel: string, payload: unknown) => void
}

/** Speaks with the desktop process. What is said before the socket is open waits for it, in order. */
export function openConnection({ address, onEvent }: ConnectionOptions) {
  const pending = new Map<number, PendingRequest>()
  let waiting: (string | Uint8Array<ArrayBuffer>)[] = []
  let lastId = 0
  let isLost = false
  let { socket, codec } = connect()

  function connect() {
    const opened = new WebSocket(address)
    const openedCodec = createFrameCodec<PageFrame, DesktopFrame>({ sendMessage, copyBytes: true })
    opened.binaryType = 'arraybuffer'
    opened.onopen = () => {
      if (isLost)
        onEvent('desktopConnectionChanged', { isOpen: true })
      isLost = false
      for (const message of waiting)
        opened.send(message)
      waiting = []
    }
    opened.onmessage = ({ data }) => {
      const frame = openedCodec.receive(typeof data === 'string' ? data : new Uint8Array(data as ArrayBuffer))
      if (frame)
        accept(frame)
    }
    opened.onclose = () => {
      // The desktop process may or may not have served them: the callers must know, not wait.
      waiting = []
      for (const request of pending.values())
        request.reject(new Error('The connection to the desktop process was lost'))
      pending.clear()
      if (!isLost)
        onEvent('desktopConnectionChanged', { isOpen: false })
      isLost = true
      setTimeout(() => ({ socket, codec } = connect()), RECONNECT_MS)
    }
    return { socket: opened, codec: openedCodec }
  }

  function sendMessage(message: string | Uint8Array<ArrayBuffer>) {
    if (socket.readyState === WebSocket.OPEN)
      socket.send(message)
    else
      waiting.push(message)
  }

  function accept(frame: DesktopFrame) {
    if (frame[0] === 'event')
      return onEvent(frame[1], frame[2])
    const request = pending.get(frame[1])
    pending.delete(frame[1])
    if (frame[0] === 'answer')
      request?.resolve(frame[2])
    else
      request?.reject(new Error(frame[2]))
  }

  return {
    send: (channel: string, args: unknown[]) => codec.send(['message', channel, args]),
    request(channel: string, args: unknown[]): Promise<unknown> {
      return new Promise((resolve, reject) => {
        const id = ++lastId
        codec.send(['request', id, channel, args])
        pending.set(id, { resolve, reject })
      })
    },
  }
}
