import type { LanguageModelV4CallOptions, LanguageModelV4Content, LanguageModelV4StreamPart } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'
import { isSpokenOf, THINK_TAG_NAMES } from '#ui/data/conversations/reasoningText.ts'

const names = THINK_TAG_NAMES.join('|')
const TAG = new RegExp(`<\\s*(?:(/)\\s*)?(?:${names})\\s*>`, 'i')
const CLOSING = new RegExp(`<\\s*/\\s*(?:${names})\\s*>`, 'i')

/** Some models write headings in place of the tags. They count only at the beginning of a reply, so that others may speak of them. */
const REASONING_HEADING = '**[Reasoning]**'
/** The heading, with a horizontal rule that may stand before it. */
const ANSWER_HEADING = /(?<!\s)\s*(?:---\s*)?\*\*\[Answer\]\*\*\s*/
const ANSWER_HEADING_BEGINNING = /(?<![\s-])[\s-]*(?:\*{1,2}|\*\*\[\w*\]?\*?)?$/

/** Marks a reasoning that has already been sent as the text before it: the model left out its opening tag. */
const WAS_TEXT = { thinkTags: { wasText: true } }

/** Where a tag may have begun at the end of a text that does not hold all of it yet. */
function findTagBeginning(text: string, isReasoning: boolean): number {
  const start = text.lastIndexOf('<')
  if (start === -1)
    return -1
  const beginning = text.slice(start).replace(/\s/g, '').toLowerCase()
  return THINK_TAG_NAMES.some(name => `</${name}>`.startsWith(beginning) || (!isReasoning && `<${name}>`.startsWith(beginning))) ? start : -1
}

/** A line that begins or ends a block of code, also in a list or a quote. */
const FENCE = /^(?:[ \t>]|[-*+][ \t]|\d+[.)][ \t])*(`{3,}(?!.*`)|~{3,})(.*)/

function endsInCode(text: string): boolean {
  const lines = text.split('\n')
  let open = ''
  for (const line of lines) {
    const [, signs = '', rest = ''] = FENCE.exec(line) ?? []
    if (!open)
      open = signs
    else if (signs.startsWith(open) && !rest.trim())
      open = ''
  }
  return open !== '' || (lines.at(-1)!.match(/`+/g)?.length ?? 0) % 2 === 1
}

type Controller = Pick<TransformStreamDefaultController<LanguageModelV4StreamPart>, 'enqueue'>

/** Follows one text of a reply and tells its reasoning apart. A reply that goes on may have begun in the middle of code. */
function createTagReader(textId: string, half: string) {
  let buffer = ''
  /** What was sent as text. */
  let shown = ''
  let isReasoning = false
  let isBeginning = true
  let closing = CLOSING
  let count = 0
  const reasoningId = () => `reasoning-${count}`

  function send(controller: Controller, delta: string) {
    if (!delta)
      return
    if (!isReasoning)
      shown += delta
    controller.enqueue(isReasoning ? { type: 'reasoning-delta', id: reasoningId(), delta } : { type: 'text-delta', id: textId, delta })
  }

  function switchOver(controller: Controller, isClosing: boolean) {
    if (isReasoning !== isClosing) {
      controller.enqueue({ type: 'reasoning-start', id: reasoningId(), providerMetadata: WAS_TEXT })
      controller.enqueue({ type: 'reasoning-end', id: reasoningId() })
      count++
      return
    }
    controller.enqueue({ type: isReasoning ? 'reasoning-end' : 'reasoning-start', id: reasoningId() })
    if (isReasoning)
      count++
    isReasoning = !isReasoning
  }

  function readBeginning(controller: Controller) {
    const beginning = buffer.trimStart()
    isBeginning = beginning.length < REASONING_HEADING.length && REASONING_HEADING.startsWith(beginning)
    if (!beginning.startsWith(REASONING_HEADING))
      return
    buffer = beginning.slice(REASONING_HEADING.length)
    closing = ANSWER_HEADING
    switchOver(controller, false)
  }

  function read(controller: Controller, isLast: boolean) {
    if (isBeginning)
      readBeginning(controller)
    if (isBeginning && !isLast)
      return
    for (;;) {
      const tag = (isReasoning ? closing : TAG).exec(buffer)
      if (!tag)
        break
      const after = buffer.slice(tag.index + tag[0].length)
      // The text behind a tag shows whether the model only speaks of the tag.
      if (!after && !isReasoning && !isLast)
        break
      const isClosing = isReasoning || tag[1] === '/'
      const before = shown + buffer.slice(0, tag.index)
      const isText = !isReasoning && ((isClosing && count > 0) || isSpokenOf(before, after, isClosing) || endsInCode(half + before))
      send(controller, buffer.slice(0, tag.index + (isText ? tag[0].length : 0)))
      buffer = after
      if (isText)
        continue
      switchOver(controller, isClosing)
      closing = CLOSING
    }
    const held = isLast ? -1 : closing === ANSWER_HEADING ? buffer.search(ANSWER_HEADING_BEGINNING) : findTagBeginning(buffer, isReasoning)
    const end = held === -1 ? buffer.length : held
    send(controller, buffer.slice(0, end))
    buffer = buffer.slice(end)
  }

  return {
    add(controller: Controller, delta: string) {
      buffer += delta
      read(controller, false)
    },
    end(controller: Controller) {
      read(controller, true)
      if (isReasoning)
        controller.enqueue({ type: 'reasoning-end', id: reasoningId() })
    },
  }
}

function separateReasoning(half: string): TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart> {
  const readers = new Map<string, ReturnType<typeof createTagReader>>()
  return new TransformStream({
    transform(part, controller) {
      if (part.type === 'text-delta') {
        const reader = readers.get(part.id) ?? createTagReader(part.id, half)
        readers.set(part.id, reader)
        reader.add(controller, part.delta)
        return
      }
      if (part.type === 'text-end') {
        readers.get(part.id)?.end(controller)
        readers.delete(part.id)
      }
      controller.enqueue(part)
    },
  })
}

/** A whole text in the pieces that a stream of it would have. */
function splitWholeText(text: string, half: string): LanguageModelV4Content[] {
  const pieces: { type: 'text' | 'reasoning', text: string }[] = []
  const reader = createTagReader('', half)
  const controller: Controller = {
    enqueue(part) {
      if (part?.type === 'reasoning-start' && part.providerMetadata === WAS_TEXT)
        pieces.forEach(piece => piece.type = 'reasoning')
      if (part?.type !== 'text-delta' && part?.type !== 'reasoning-delta')
        return
      const type = part.type === 'text-delta' ? 'text' : 'reasoning'
      const last = pieces.at(-1)
      if (last?.type === type)
        last.text += part.delta
      else
        pieces.push({ type, text: part.delta })
    },
  }
  reader.add(controller, text)
  reader.end(controller)
  if (pieces.length < 2)
    return pieces
  return pieces.filter(piece => piece.text.trim()).map(piece => ({ ...piece, text: piece.text.replace(/^\n+/, '') }))
}

/** The text with which a continued reply begins. */
function halfIn({ prompt }: LanguageModelV4CallOptions): string {
  const last = prompt.at(-1)
  return last?.role === 'assistant' ? last.content.map(part => part.type === 'text' ? part.text : '').join('') : ''
}

/** Makes reasoning of what a model writes between think tags or headings. */
export function thinkTagReasoningMiddleware(): LanguageModelMiddleware {
  return {
    specificationVersion: 'v4',
    async wrapGenerate({ doGenerate, params }) {
      const result = await doGenerate()
      return { ...result, content: result.content.flatMap(part => part.type === 'text' ? splitWholeText(part.text, halfIn(params)) : [part]) }
    },
    async wrapStream({ doStream, params }) {
      const result = await doStream()
      return { ...result, stream: result.stream.pipeThrough(separateReasoning(halfIn(params))) }
    },
  }
}
