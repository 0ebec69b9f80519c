/*
 * Connects each page's socket with the channel router. An upgraded connection gets its own codec
 * and its own `Caller`; incoming frames are decoded and go to `channels.answer` or
 * `channels.deliver`, while answers, failures and events go back through the same codec. The end
 * of a socket aborts its caller's `gone` signal, by which handlers learn that nobody listens any
 * more.
 */
import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import type { DesktopFrame, PageFrame } from '#shared/bridgeFrames.ts'
import type { Caller, ChannelRouter } from './channelRegistry.ts'
import { WebSocket, WebSocketServer } from 'ws'
import { createFrameCodec, PIECE_SIZE } from '#shared/bridgeFrames.ts'

/**
 * 8 × 1,048,576 = 8,388,608 bytes may wait in a socket before its page counts as behind.
 */
const BEHIND_BYTES = 8 << 20
const BEHIND_CHECK_MS = 10

interface BridgeServerOptions {
  channels: ChannelRouter
  log: { error: (...details: unknown[]) => void }
}

/** Speaks with the pages over their sockets. Who may connect is decided before `accept`. */
export function createBridgeServer({ channels, log }: BridgeServerOptions) {
  // With `noServer` the sockets come only through `handleUpgrade`. A single message above
  // `PIECE_SIZE` ends the connection, so larger frames have to arrive in pieces.
  const server = new WebSocketServer({ noServer: true, perMessageDeflate: false, maxPayload: PIECE_SIZE })
  const sockets = new Set<WebSocket>()

  function attach(socket: WebSocket) {
    const codec = createFrameCodec<DesktopFrame, PageFrame>({ sendMessage: message => socket.send(message) })

    function send(frame: DesktopFrame) {
      if (socket.readyState === WebSocket.OPEN)
        codec.send(frame)
    }

    const closing = new AbortController()
    const caller: Caller = {
      gone: closing.signal,
      send: (channel, payload) => send(['event', channel, payload]),
      // Ends also when the socket is no longer open; otherwise a sender could wait forever for a
      // page that has left.
      async drained() {
        while (socket.readyState === WebSocket.OPEN && socket.bufferedAmount > BEHIND_BYTES)
          await new Promise(resolve => setTimeout(resolve, BEHIND_CHECK_MS))
      },
    }

    // The call stands inside the `try`, so a handler that throws at once and one whose promise
    // rejects both become a `failure` frame with the request's id.
    async function answer(id: number, channel: string, args: unknown[]) {
      try {
        send(['answer', id, await channels.answer(caller, channel, args)])
      }
      catch (error) {
        send(['failure', id, error instanceof Error ? error.message : String(error)])
      }
    }

    function serve(frame: PageFrame) {
      if (frame[0] === 'request')
        void answer(frame[1], frame[2], frame[3])
      else
        channels.deliver(caller, frame[1], frame[2])
    }

    socket.on('message', (data, isBinary) => {
      try {
        // The codec may return nothing for a message, in which case there is no frame to serve
        // yet.
        const frame = codec.receive(isBinary ? data as Buffer : String(data))
        if (frame)
          serve(frame)
      }
      catch (error) {
        log.error('A message from the page failed', error)
      }
    })
    socket.on('error', error => log.error('The page\'s connection failed', error))
    socket.on('close', () => {
      sockets.delete(socket)
      closing.abort()
    })
    sockets.add(socket)
  }

  return {
    accept: (request: IncomingMessage, socket: Duplex, head: Buffer) => server.handleUpgrade(request, socket, head, attach),
    // Closing the server does not end sockets that were upgraded already, so they are terminated
    // one by one first.
    stop() {
      for (const socket of sockets)
        socket.terminate()
      server.close()
    },
  }
}
