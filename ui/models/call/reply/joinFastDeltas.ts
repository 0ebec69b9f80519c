/*
 * Passes a model's stream on while merging neighbouring text or reasoning deltas that arrive
 * within one frame of the last one sent. A delta is held until its frame is over, or until a part
 * that cannot be merged, or the end of the stream, pushes it out. Each wrapped stream has its own
 * held piece, timer and time of sending.
 */
import type { LanguageModelV4StreamPart } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'

/** A screen shows a new picture about this often. */
const FRAME_MS = 16

type Controller = TransformStreamDefaultController<LanguageModelV4StreamPart>
type Delta = Extract<LanguageModelV4StreamPart, { type: 'text-delta' | 'reasoning-delta' }>

function isPlainDelta(part: LanguageModelV4StreamPart): part is Delta {
  return (part.type === 'text-delta' || part.type === 'reasoning-delta') && !part.providerMetadata
}

function joinDeltas(signal: AbortSignal | undefined): TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart> {
  let held: Delta | undefined
  let timer: ReturnType<typeof setTimeout> | undefined
  // Lets the first delta pass without a wait, even if the clock reads 0.
  let sentAt = -FRAME_MS

  function drop() {
    clearTimeout(timer)
    timer = undefined
    held = undefined
  }

  function send(controller: Controller) {
    const part = held
    // Empties the state before sending: no piece goes out twice, and the next one can set a new
    // timer.
    drop()
    if (!part || signal?.aborted)
      return
    sentAt = performance.now()
    controller.enqueue(part)
  }

  const transformer: Transformer<LanguageModelV4StreamPart, LanguageModelV4StreamPart> & { cancel: () => void } = {
    transform(part, controller) {
      if (!isPlainDelta(part)) {
        // What is held came earlier, so it must go first.
        send(controller)
        controller.enqueue(part)
        return
      }
      if (held && (held.type !== part.type || held.id !== part.id))
        send(controller)
      held = held ? { ...held, delta: held.delta + part.delta } : part
      const wait = sentAt + FRAME_MS - performance.now()
      if (wait <= 0)
        send(controller)
      else
        timer ??= setTimeout(send, wait, controller)
    },
    flush: send,
    cancel: drop,
  }
  return new TransformStream(transformer)
}

/** Joins the pieces of a reply that come faster than a screen can show them; slower ones pass at once. */
export const joinFastDeltasMiddleware: LanguageModelMiddleware = {
  specificationVersion: 'v4',
  async wrapStream({ doStream, params: { abortSignal } }) {
    const result = await doStream()
    return { ...result, stream: result.stream.pipeThrough(joinDeltas(abortSignal)) }
  },
}
