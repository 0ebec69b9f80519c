/*
 * Runs the bridge server in the test's process and plays the page's side of it. startBridge joins
 * the registry, the socket bridge, uploads and the loopback server as one object, while openPage
 * connects to its port and speaks the frame protocol. A request gets a number, waits in a map and
 * is settled by the frame that carries the same number; events are collected in a list. Both sides
 * use the same key, which connect puts into the address unless a test gives another query.
 */
import type { Duplex } from 'node:stream'
import type { Caller, NotifyToWindow } from '#main/shell/channelRegistry.ts'
import type { DesktopFrame, PageFrame } from '#shared/bridgeFrames.ts'
import { once } from 'node:events'
import { join } from 'node:path'
import { WebSocket } from 'ws'
import { createBridgeServer } from '#main/shell/bridgeServer.ts'
import { createChannelRegistry } from '#main/shell/channelRegistry.ts'
import { startLoopbackServer } from '#main/shell/loopbackServer.ts'
import { answerUiRequest } from '#main/shell/uiFiles.ts'
import { createUploads } from '#main/shell/uploads.ts'
import { BRIDGE_SOCKET_PATH, createFrameCodec } from '#shared/bridgeFrames.ts'

export const key = 'the-key-of-this-start'

/** The real server and bridge, with the handlers that a test registers. */
export async function startBridge({ uiFolder = join(import.meta.dirname, 'missing'), preferredPort = 0, bridgeScript = async () => 'the bridge script' } = {}) {
  const channels = createChannelRegistry()
  const pages = new Set<Caller>()
  const bridge = createBridgeServer({
    channels: {
      ...channels,
      // A page becomes a target of notify with its first request. One that has only connected, or
      // only sent messages, gets no events.
      answer(page, channel, args) {
        pages.add(page)
        return channels.answer(page, channel, args)
      },
    },
    log: { error: () => {} },
  })
  const notify: NotifyToWindow = (channel, payload) => pages.forEach(page => page.send(channel, payload))
  const sockets = new Set<Duplex>()
  const uploads = createUploads()
  const server = await startLoopbackServer({
    preferredPort,
    key,
    answerPage: path => answerUiRequest(uiFolder, path),
    bridgeScript,
    // The raw sockets are kept so that dropPages can cut them; each takes itself out when it
    // closes.
    acceptSocket: (request, socket, head) => {
      sockets.add(socket)
      socket.on('close', () => sockets.delete(socket))
      bridge.accept(request, socket, head)
    },
    acceptUpload: uploads.accept,
    takeDownload: uploads.take,
  })
  return {
    channels,
    uploads,
    notify,
    port: server.port,
    /** Breaks all connections, as a machine does that falls asleep, and returns their number. */
    dropPages() {
      // Counted before the sockets are destroyed, since closing shrinks the set.
      const { size } = sockets
      sockets.forEach(socket => socket.destroy())
      return size
    },
    async stop() {
      bridge.stop()
      server.stop()
    },
  }
}

interface PageOptions {
  port: number
  query?: string
  headers?: Record<string, string>
}

export function connect({ port, query = `?key=${key}`, headers = {} }: PageOptions): WebSocket {
  const own = { Host: `localhost:${port}`, Origin: `http://localhost:${port}` }
  return new WebSocket(`ws://127.0.0.1:${port}${BRIDGE_SOCKET_PATH}${query}`, { headers: { ...own, ...headers } })
}

/** A page as the bridge script would be one: numbered requests, answers by number. */
export async function openPage(options: PageOptions) {
  const socket = connect(options)
  const codec = createFrameCodec<PageFrame, DesktopFrame>({ sendMessage: message => socket.send(message) })
  const waiting = new Map<number, (frame: DesktopFrame) => void>()
  const events: [channel: string, payload: unknown][] = []
  let lastId = 0
  socket.on('message', (data, isBinary) => {
    // The client library delivers text as bytes too, so isBinary decides what becomes a string. A
    // message need not yield a frame.
    const frame = codec.receive(isBinary ? data as Buffer : String(data))
    if (!frame)
      return
    if (frame[0] === 'event')
      events.push([frame[1], frame[2]])
    else
      waiting.get(frame[1])?.(frame)
  })
  await once(socket, 'open')
  return {
    events,
    // Ends the connection at once, without the closing handshake.
    close: () => socket.terminate(),
    pause: () => socket.pause(),
    send: (channel: string, ...args: unknown[]) => codec.send(['message', channel, args]),
    request(channel: string, ...args: unknown[]): Promise<unknown> {
      return new Promise((resolve, reject) => {
        const id = ++lastId
        // The entry must be there before the frame is sent. Any kind other than an answer rejects,
        // with the third element as the message.
        waiting.set(id, frame => frame[0] === 'answer' ? resolve(frame[2]) : reject(new Error(String(frame[2]))))
        codec.send(['request', id, channel, args])
      })
    },
  }
}
