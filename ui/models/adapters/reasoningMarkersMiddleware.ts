/*
 * Turns text with written headings into separate reasoning and text parts, for whole answers and
 * for streams. A whole answer is cut once, at its first answer marker. In a stream each text id
 * has its own section writer, which buffers what may be the beginning of a marker and sends the
 * rest as the kind it is in at that point. The text-start is held back until text is sent or
 * another kind of part arrives, so that reasoning written first also comes out first.
 */
import type { LanguageModelV4Content, LanguageModelV4StreamPart } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'

export interface ReasoningMarkerOptions {
  /** Open a reasoning section. */
  reasoningMarkers?: string[]
  /** End it and open the answer. */
  answerMarkers?: string[]
  /** Mean nothing in the reasoning and are left out. */
  stripMarkers?: string[]
  /** Stands before what follows a switch back to a kind that had output before. */
  separator?: string
  /**
   * Counts for streams alone: what stands before the first marker is then reasoning.
   */
  startWithReasoning?: boolean
}

type Markers = Required<ReasoningMarkerOptions>

/**
 * When isComplete is false, the match runs from index to the end of the text.
 */
interface Match { index: number, length: number, isComplete: boolean }

/** The earliest marker in the text, else the place where one may have begun at its end. */
export function findMarker(text: string, markers: string[]): Match | undefined {
  let found: Match | undefined
  for (const marker of markers) {
    const index = text.indexOf(marker)
    if (index !== -1 && (!found || index < found.index))
      found = { index, length: marker.length, isComplete: true }
  }
  if (found)
    return found
  // An unfinished marker lacks at least one character, so a tail one shorter than the longest
  // marker is enough. In 'why **[An' the tail '**[An' begins '**[Answer]**', which gives index 4
  // and length 5. Without markers this is -1 and the loop does not run.
  const longest = Math.max(0, ...markers.map(({ length }) => length)) - 1
  for (let index = Math.max(0, text.length - longest); index < text.length; index++) {
    const end = text.slice(index)
    if (markers.some(marker => marker.startsWith(end)))
      return { index, length: end.length, isComplete: false }
  }
  return undefined
}

/**
 * Everything before the first answer marker is reasoning, even without a reasoning marker: 'why
 * **[Answer]** yes' gives 'why' and 'yes'. An empty result makes the caller keep the part whole as
 * text.
 */
function splitMarkedText(text: string, { reasoningMarkers, answerMarkers, stripMarkers }: Markers): LanguageModelV4Content[] {
  const answer = findMarker(text, answerMarkers)
  if (!answer?.isComplete)
    return []
  const reasoning = [...reasoningMarkers, ...stripMarkers].reduce((rest, marker) => rest.replaceAll(marker, ''), text.slice(0, answer.index)).trim()
  const reply = text.slice(answer.index + answer.length).trim()
  return [
    ...reasoning ? [{ type: 'reasoning' as const, text: reasoning }] : [],
    ...reply ? [{ type: 'text' as const, text: reply }] : [],
  ]
}

type Controller = TransformStreamDefaultController<LanguageModelV4StreamPart>

/** Follows one text of the stream through its sections. */
function createSectionWriter(textId: string, { reasoningMarkers, answerMarkers, stripMarkers, separator, startWithReasoning }: Markers, sendHeldStart: (controller: Controller) => void) {
  let buffer = ''
  let isReasoning = startWithReasoning
  let isFirstReasoning = true
  let isFirstText = true
  let isAfterSwitch = false
  let isReasoningOpen = false
  let idCounter = 0

  function send(controller: Controller, piece: string) {
    if (!piece)
      return
    const isFirst = isReasoning ? isFirstReasoning : isFirstText
    // The first section of a kind gets no separator, a later one gets it before its first piece.
    // The flag is then cleared, so that further pieces join on directly.
    const delta = isAfterSwitch && !isFirst ? separator + piece : piece
    isAfterSwitch = false
    if (!isReasoning) {
      isFirstText = false
      sendHeldStart(controller)
      controller.enqueue({ type: 'text-delta', id: textId, delta })
      return
    }
    isFirstReasoning = false
    const id = `reasoning-${idCounter}`
    // Opened only once there is something to send, so an empty section leaves no events.
    if (!isReasoningOpen)
      controller.enqueue({ type: 'reasoning-start', id })
    isReasoningOpen = true
    controller.enqueue({ type: 'reasoning-delta', id, delta })
  }

  function endReasoning(controller: Controller) {
    if (isReasoningOpen)
      controller.enqueue({ type: 'reasoning-end', id: `reasoning-${idCounter++}` })
    isReasoningOpen = false
  }

  function switchTo(kind: 'reasoning' | 'answer') {
    isReasoning = kind === 'reasoning'
    isAfterSwitch = true
  }

  /** Takes one marker out of the buffer; answers whether there may be another. */
  function takeMarker(controller: Controller): boolean {
    // Outside reasoning an answer marker means nothing and stays in the text.
    const answer = isReasoning ? findMarker(buffer, answerMarkers) : undefined
    const other = findMarker(buffer, isReasoning ? [...reasoningMarkers, ...stripMarkers] : reasoningMarkers)
    // A whole marker counts before a possible one, the earlier before the later, the answer's before the others.
    const [next] = [answer, other].filter(match => match !== undefined).sort((one, two) => Number(two.isComplete) - Number(one.isComplete) || one.index - two.index)
    if (!next) {
      send(controller, buffer)
      buffer = ''
      return false
    }
    const before = buffer.slice(0, next.index)
    // Blanks before a marker in the answer are dropped with it. If the marker is unfinished they
    // stay in the buffer, since they belong to the text should it turn out to be none.
    if (isReasoning || before.trim())
      send(controller, before)
    else if (!next.isComplete)
      return false
    // An unfinished marker stays at the front of the buffer until the next piece decides.
    buffer = buffer.slice(next.index + (next.isComplete ? next.length : 0))
    if (!next.isComplete)
      return false
    // Reasoning and strip markers within reasoning reach neither branch and just vanish.
    if (!isReasoning) {
      switchTo('reasoning')
    }
    else if (next === answer) {
      endReasoning(controller)
      switchTo('answer')
    }
    return true
  }

  return {
    add(controller: Controller, delta: string) {
      buffer += delta
      while (buffer && takeMarker(controller));
    },
    end(controller: Controller) {
      // A marker that was never finished goes out as ordinary output.
      send(controller, buffer)
      buffer = ''
      endReasoning(controller)
    },
  }
}

function separateMarkedSections(markers: Markers): TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart> {
  const writers = new Map<string, ReturnType<typeof createSectionWriter>>()
  const heldStarts = new Map<string, LanguageModelV4StreamPart>()

  function sendHeldStart(controller: Controller, id: string) {
    const start = heldStarts.get(id)
    heldStarts.delete(id)
    if (start)
      controller.enqueue(start)
  }
  const sendHeldStarts = (controller: Controller) => [...heldStarts.keys()].forEach(id => sendHeldStart(controller, id))

  return new TransformStream({
    transform(part, controller) {
      if (part.type === 'text-start') {
        heldStarts.set(part.id, part)
        return
      }
      if (part.type === 'text-delta') {
        const writer = writers.get(part.id) ?? createSectionWriter(part.id, markers, target => sendHeldStart(target, part.id))
        writers.set(part.id, writer)
        writer.add(controller, part.delta)
        return
      }
      if (part.type === 'text-end') {
        // Comes before the part itself is passed on, so that the rest of the buffer and
        // reasoning-end stand ahead of text-end.
        writers.get(part.id)?.end(controller)
        writers.delete(part.id)
      }
      sendHeldStarts(controller)
      controller.enqueue(part)
    },
    flush: sendHeldStarts,
  })
}

/** Makes reasoning of what a model writes between written headings. */
export function reasoningMarkersMiddleware(options: ReasoningMarkerOptions = {}): LanguageModelMiddleware {
  // A list given in the options replaces the default one and is not added to it.
  const markers: Markers = {
    reasoningMarkers: ['**[Reasoning]**'],
    answerMarkers: ['**[Answer]**'],
    stripMarkers: ['---'],
    separator: '\n',
    startWithReasoning: false,
    ...options,
  }
  return {
    specificationVersion: 'v4',
    async wrapGenerate({ doGenerate }) {
      const result = await doGenerate()
      const content = result.content.flatMap((part): LanguageModelV4Content[] => {
        if (part.type !== 'text' && part.type !== 'reasoning')
          return [part]
        const pieces = splitMarkedText(part.text, markers)
        // A model behind this middleware has no reasoning of its own.
        return pieces.length > 0 ? pieces : [{ ...part, type: 'text' }]
      })
      return { ...result, content }
    },
    async wrapStream({ doStream }) {
      const result = await doStream()
      return { ...result, stream: result.stream.pipeThrough(separateMarkedSections(markers)) }
    },
  }
}
