/*
 * Times an empty request over the bridge and a bare socket echo with the same loop, so that the
 * echo shows what the socket alone costs. The fastest round of each becomes its row, and the
 * bridge may take twice as long as the echo of the same run. A slower machine thus raises the
 * limit along with the value.
 */
import type { RequestChannel } from '#shared/channels/channels.ts'
import type { BenchRow } from './benchRow.ts'
import { once } from 'node:events'
import { WebSocket, WebSocketServer } from 'ws'
import { openPage, startBridge } from '#test/desktop/bridgeClient.ts'

const ROUNDS = 5
const TRIPS = 2000

/** An empty request over the bridge beside a bare socket echo of the same run. */
export default async function (): Promise<BenchRow[]> {
  const bridge = await startBridge()
  bridge.channels.handle('bench:empty' as RequestChannel, () => undefined as never)
  const page = await openPage(bridge)

  const echoServer = new WebSocketServer({ host: '127.0.0.1', port: 0, perMessageDeflate: false })
  echoServer.on('connection', socket => socket.on('message', data => socket.send(data)))
  await once(echoServer, 'listening')
  const echo = new WebSocket(`ws://127.0.0.1:${(echoServer.address() as { port: number }).port}`, { perMessageDeflate: false })
  await once(echo, 'open')
  const message = Buffer.alloc(16)

  const bridgeTimes: number[] = []
  const echoTimes: number[] = []
  // Measures both in turns, so that a busy moment of the machine slows both.
  for (let round = 0; round < ROUNDS; round++) {
    bridgeTimes.push(await timePerTrip(() => page.request('bench:empty')))
    // The listener is set before the message goes out, and the next trip starts only after the
    // reply, so no trip can take the reply of another.
    echoTimes.push(await timePerTrip(() => new Promise((resolve) => {
      echo.once('message', resolve)
      echo.send(message)
    })))
  }
  page.close()
  echo.terminate()
  echoServer.close()
  await bridge.stop()

  const bare = Math.min(...echoTimes)
  return [
    { name: 'bridge: empty request', value: Math.min(...bridgeTimes), unit: 'µs', limit: 2 * bare },
    { name: 'bridge: bare socket echo', value: bare, unit: 'µs' },
  ]
}

async function timePerTrip(trip: () => Promise<unknown>): Promise<number> {
  const start = performance.now()
  for (let count = 0; count < TRIPS; count++)
    await trip()
  // Turns the milliseconds of a round into microseconds per trip: 100 ms for 2,000 trips give 50
  // µs.
  return (performance.now() - start) * 1000 / TRIPS
}
