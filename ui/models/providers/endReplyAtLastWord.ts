/** The vendors' marks of the end, as they stand in an event; within a text their quotes would be escaped. */
const LAST_WORD = /^data: ?\[DONE\]|"type": ?"(?:message_stop|response\.(?:completed|incomplete|failed))"/m
/** Why a reply ends. With some vendors only its figures follow. */
const END_REASON = /"finish_?[rR]eason": ?"\w/
const BINARY_END_REASON = ':event-type\u0007\0\u000BmessageStop'
/** How long they may take. */
const AFTERWORD_MS = 2000

const EVENT = /[\s\S]*?(?:\r\n\r\n|\n\n|\r\r)/g

/** A piece of a chat completion that brings no choices would count as a mistake; an empty one does not. */
function withChoices(event: string): string {
  const json = /^data: ?(\{.*\})\s*$/m.exec(event)?.[1]
  if (!json || /"(?:choices": ?\[|error": ?["{])/.test(json))
    return event
  try {
    const piece = JSON.parse(json) as { choices?: unknown }
    return Array.isArray(piece.choices) ? event : `data: ${JSON.stringify({ ...piece, choices: [] })}\n\n`
  }
  catch {
    return event
  }
}

/** Ends a stream when nothing has come for a while after the reason of its end. */
function createAfterword() {
  let timer: ReturnType<typeof setTimeout> | undefined
  return {
    note(isReason: boolean, end: () => void) {
      if (!isReason && !timer)
        return
      clearTimeout(timer)
      timer = setTimeout(end, AFTERWORD_MS)
    },
    stop: () => clearTimeout(timer),
  }
}

type Cancellable<I, O> = Transformer<I, O> & { cancel: () => void }

function endEvents(isChatCompletion: boolean): TransformStream<string, string> {
  const afterword = createAfterword()
  let rest = ''
  const transformer: Cancellable<string, string> = {
    transform(text, controller) {
      rest += text
      for (const event of rest.match(EVENT) ?? []) {
        rest = rest.slice(event.length)
        controller.enqueue(isChatCompletion ? withChoices(event) : event)
        if (LAST_WORD.test(event)) {
          afterword.stop()
          return controller.terminate()
        }
        afterword.note(END_REASON.test(event), () => controller.terminate())
      }
    },
    flush(controller) {
      afterword.stop()
      controller.enqueue(rest)
    },
    cancel: afterword.stop,
  }
  return new TransformStream(transformer)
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

/** Some servers keep the connection open after the reply; whoever reads until it closes would wait for long. */
export function endReplyAtLastWord(response: Response, path: string): Response {
  const type = response.headers.get('Content-Type') ?? ''
  const { status, statusText, headers, body } = response
  if (!body || !response.ok)
    return response
  if (type.startsWith('application/vnd.amazon.eventstream'))
    return new Response(body.pipeThrough(endFrames()), { status, statusText, headers })
  if (!type.startsWith('text/event-stream'))
    return response
  const events = body.pipeThrough(new TextDecoderStream() as TransformStream<Uint8Array<ArrayBuffer>, string>).pipeThrough(endEvents(path.endsWith('/chat/completions')))
  return new Response(events.pipeThrough(new TextEncoderStream()), { status, statusText, headers })
}
