import { promiseTimeout } from '@vueuse/core'
import { asEvents, withChoices } from './chatCompletionEvents.ts'

/** The vendors' marks of the end, as they stand in an event; within a text their quotes would be escaped. */
const LAST_WORD = /^data: ?\[DONE\]|"type": ?"(?:message_stop|response\.(?:completed|incomplete|failed))"/m
/** The reason why a reply ended. Some vendors send only usage figures after it. */
const END_REASON = /"finish_?[rR]eason": ?"\w/
/** For servers that give no reason: their last event shows that the reply is whole. */
const OWN_END_REASON = `data: ${JSON.stringify({ choices: [{ index: 0, delta: {}, finish_reason: 'stop' }] })}\n\n`
/** A piece of the reply itself. */
const WORDS = /"(?:content|reasoning\w*|text|name|arguments)": ?"[^"]/
const BINARY_END_REASON = ':event-type\u0007\0\u000BmessageStop'
/** How long the usage figures may take. */
const AFTERWORD_MS = 2000
/** The limit for servers that name a reason with every piece: the next piece may take long. */
const REPEATED_REASON_MS = 60_000
/** How long an error waits for all received text to reach the screen. */
const ON_THE_WAY_MS = 50

const EVENT_END = /\r\n\r\n|\n\n|\r\r/g

/** Puts events together. What has come is not searched again: a picture is one event in very many pieces. */
function createEventReader() {
  const begun: string[] = []
  /** The end of the last piece: the mark between two events may be torn apart here. */
  let tail = ''
  const takeBegun = () => begun.splice(0).join('')
  return {
    /** The events that are complete with this piece. */
    add(piece: string): string[] {
      const events: string[] = []
      const text = tail + piece
      let start = 0
      for (const { index, 0: mark } of text.matchAll(EVENT_END)) {
        const end = index + mark.length
        events.push(takeBegun() + text.slice(start, end))
        start = end
      }
      const tailStart = Math.max(start, text.length - 3)
      begun.push(text.slice(start, tailStart))
      tail = text.slice(tailStart)
      return events
    },
    takeRest: () => takeBegun() + tail,
  }
}

/** Ends a stream when nothing has come for a while after the reason of its end. */
function createAfterword() {
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    note(isReason: boolean, end: () => void, delayMs = AFTERWORD_MS) {
      if (!isReason && !timer)
        return
      clearTimeout(timer)
      timer = setTimeout(end, delayMs)
    },
    stop: () => clearTimeout(timer),
  }
}

type Cancellable<I, O> = Transformer<I, O> & { cancel: () => void }

/** An error would overtake text that is still on its way. A reply that has told why it ended is whole, however its server hangs up. */
function withLateErrors(body: ReadableStream<Uint8Array<ArrayBuffer>>, isWhole: () => boolean): ReadableStream<Uint8Array<ArrayBuffer>> {
  const reader = body.getReader()
  return new ReadableStream({
    async pull(controller) {
      try {
        const { done, value } = await reader.read()
        if (done)
          controller.close()
        else
          controller.enqueue(value)
      }
      catch (error) {
        await promiseTimeout(ON_THE_WAY_MS)
        if (!isWhole())
          throw error
        controller.close()
      }
    },
    cancel: reason => reader.cancel(reason),
  })
}

function endEvents(isChatCompletion: boolean) {
  const afterword = createAfterword()
  const events = createEventReader()
  let hasReason = false
  /** How many pieces of the reply came with a reason, and without. */
  const words = { withReason: 0, alone: 0 }
  function handOn(event: string, controller: TransformStreamDefaultController<string>): { isLast: boolean, isReason: boolean } {
    const isLast = LAST_WORD.test(event)
    const isReason = END_REASON.test(event)
    hasReason ||= isReason
    if (WORDS.test(event))
      words[isReason ? 'withReason' : 'alone']++
    if (isChatCompletion && isLast && !hasReason)
      controller.enqueue(OWN_END_REASON)
    controller.enqueue(isChatCompletion ? withChoices(event) : event)
    return { isLast, isReason }
  }
  const transformer: Cancellable<string, string> = {
    transform(text, controller) {
      for (const event of events.add(text)) {
        const { isLast, isReason } = handOn(event, controller)
        if (isLast) {
          afterword.stop()
          return controller.terminate()
        }
        afterword.note(isReason, () => controller.terminate(), words.alone === 0 || words.withReason > 1 ? REPEATED_REASON_MS : AFTERWORD_MS)
      }
    },
    flush(controller) {
      afterword.stop()
      // The last event may come without its blank line.
      const rest = events.takeRest()
      handOn(isChatCompletion ? asEvents(rest) : rest, controller)
    },
    cancel: afterword.stop,
  }
  return { stream: new TransformStream(transformer), isWhole: () => hasReason && words.withReason < 2 }
}

function endFrames(): TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>> {
  const afterword = createAfterword()
  const decoder = new TextDecoder('latin1')
  const transformer: Cancellable<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>> = {
    transform(bytes, controller) {
      controller.enqueue(bytes)
      afterword.note(decoder.decode(bytes).includes(BINARY_END_REASON), () => controller.terminate())
    },
    flush: afterword.stop,
    cancel: afterword.stop,
  }
  return new TransformStream(transformer)
}

/** Some servers keep the connection open after the reply: reading until it closes would take long. Not all name the type of what they stream. */
export function endReplyAtLastWord(response: Response, path: string, isStreamed: boolean): Response {
  const type = response.headers.get('Content-Type') ?? ''
  const { status, statusText, headers, body } = response
  if (!body || !response.ok)
    return response
  if (type.startsWith('application/vnd.amazon.eventstream'))
    return new Response(body.pipeThrough(endFrames()), { status, statusText, headers })
  const isChatCompletion = path.endsWith('/chat/completions')
  if (!type.startsWith('text/event-stream') && !(isChatCompletion && isStreamed))
    return response
  const { stream, isWhole } = endEvents(isChatCompletion)
  const events = withLateErrors(body, isWhole).pipeThrough(new TextDecoderStream() as TransformStream<Uint8Array<ArrayBuffer>, string>).pipeThrough(stream)
  return new Response(events.pipeThrough(new TextEncoderStream()), { status, statusText, headers })
}
