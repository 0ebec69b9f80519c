import type { DesktopFrame, PageFrame } from '#shared/bridgeFrames.ts'
import { createFrameCodec } from '#shared/bridgeFrames.ts'

const RECONNECT_MS = 1000

interface PendingRequest {
  resolve: (value: unknown) => void
  reject: (reason: Error) => void
}

interface ConnectionOptions {
  /** The socket's address without its scheme. */
  address: () => string
  onAccepted: () => void
  /** The desktop process does not take the key, most likely because it was started anew. */
  onRefused: () => void
  onEvent: (channel: string, payload: unknown) => void
}

/** Speaks with the desktop process. What is said before the socket is open waits for it, in order. */
export function openConnection({ address, onEvent, onAccepted, onRefused }: ConnectionOptions) {
  const pending = new Map<number, PendingRequest>()
  let waiting: (string | Uint8Array<ArrayBuffer>)[] = []
  let lastId = 0
  let state: 'open' | 'lost' | 'refused' = 'open'
  let { socket, codec } = connect()

  function enter(next: typeof state) {
    if (next !== state)
      onEvent('desktopConnectionChanged', { isOpen: next === 'open', isRefused: next === 'refused' })
    state = next
  }

  function connect() {
    const tried = address()
    const opened = new WebSocket(`ws:${tried}`)
    let hasOpened = false
    const openedCodec = createFrameCodec<PageFrame, DesktopFrame>({ sendMessage, copyBytes: true })
    opened.binaryType = 'arraybuffer'
    opened.onopen = () => {
      hasOpened = true
      // What listeners send when the state changes goes out before the waiting messages.
      enter('open')
      for (const message of waiting)
        opened.send(message)
      waiting = []
      onAccepted()
    }
    opened.onmessage = ({ data }) => {
      const frame = openedCodec.receive(typeof data === 'string' ? data : new Uint8Array(data as ArrayBuffer))
      if (frame)
        accept(frame)
    }
    opened.onclose = async () => {
      // A socket does not tell why it never opened.
      const isRefused = !hasOpened && await fetch(`http:${tried}`).then(({ status }) => status === 403, () => false)
      if (isRefused)
        onRefused()
      // The desktop process may or may not have served the open requests: their callers must know, not wait.
      waiting = []
      for (const request of pending.values()) {
        request.reject(
          isRefused
            ? new DOMException('The desktop process does not know this page', 'NotAllowedError')
            : new Error('The connection to the desktop process was lost'),
        )
      }
      pending.clear()
      enter(isRefused ? 'refused' : 'lost')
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
