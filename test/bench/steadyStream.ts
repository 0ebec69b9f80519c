import { setTimeout as wait } from 'node:timers/promises'
import { parentPort, workerData } from 'node:worker_threads'
import { startStandIn } from '../world/standIn.ts'

/** Runs as a worker: a model that writes at a steady pace, so that only the reader's own thread is measured. */
const { perSecond, seconds } = workerData as { perSecond: number, seconds: number }

const { address } = await startStandIn(async (_, response) => {
  response.writeHead(200, { 'Content-Type': 'text/event-stream' })
  const send = (delta: object, finishReason: string | null = null) => response.write(`data: ${JSON.stringify({ id: '1', choices: [{ index: 0, delta, finish_reason: finishReason }] })}\n\n`)
  const start = performance.now()
  for (let piece = 0; piece < perSecond * seconds; piece++) {
    const due = start + piece * 1000 / perSecond
    if (due > performance.now() + 1)
      await wait(due - performance.now())
    send({ content: ' word' })
  }
  send({}, 'stop')
  response.end('data: [DONE]\n\n')
})
parentPort!.postMessage(address)
