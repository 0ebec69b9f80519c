import type { LanguageModelV4Content, LanguageModelV4StreamPart } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'
import { splitReasoningFromText, THINK_TAG_NAMES } from '#ui/data/branches/reasoningText.ts'

const names = THINK_TAG_NAMES.join('|')
const OPENING = new RegExp(`<\\s*(?:${names})\\s*>`, 'i')
const CLOSING = new RegExp(`<\\s*/\\s*(?:${names})\\s*>`, 'i')

/** Where a tag may have begun at the end of a text that does not hold all of it yet. */
function findTagBeginning(text: string, slash: '' | '/'): number {
  const start = text.lastIndexOf('<')
  if (start === -1)
    return -1
  const beginning = text.slice(start).replace(/\s/g, '').toLowerCase()
  return THINK_TAG_NAMES.some(name => `<${slash}${name}>`.startsWith(beginning)) ? start : -1
}

interface TagState { buffer: string, isReasoning: boolean, reasoningIdCounter: number }

type Controller = TransformStreamDefaultController<LanguageModelV4StreamPart>

function processBuffer(state: TagState, textId: string, controller: Controller, isLast: boolean): void {
  const reasoningId = () => `reasoning-${state.reasoningIdCounter}`
  const send = (delta: string) => {
    if (delta)
      controller.enqueue(state.isReasoning ? { type: 'reasoning-delta', id: reasoningId(), delta } : { type: 'text-delta', id: textId, delta })
  }
  for (;;) {
    const tag = (state.isReasoning ? CLOSING : OPENING).exec(state.buffer)
    if (!tag)
      break
    send(state.buffer.slice(0, tag.index))
    state.buffer = state.buffer.slice(tag.index + tag[0].length)
    controller.enqueue({ type: state.isReasoning ? 'reasoning-end' : 'reasoning-start', id: reasoningId() })
    if (state.isReasoning)
      state.reasoningIdCounter++
    state.isReasoning = !state.isReasoning
  }
  const held = isLast ? -1 : findTagBeginning(state.buffer, state.isReasoning ? '/' : '')
  const end = held === -1 ? state.buffer.length : held
  send(state.buffer.slice(0, end))
  state.buffer = state.buffer.slice(end)
}

function separateReasoning(): TransformStream<LanguageModelV4StreamPart, LanguageModelV4StreamPart> {
  const states = new Map<string, TagState>()
  return new TransformStream({
    transform(part, controller) {
      if (part.type === 'text-delta') {
        const state = states.get(part.id) ?? { buffer: '', isReasoning: false, reasoningIdCounter: 0 }
        states.set(part.id, state)
        state.buffer += part.delta
        processBuffer(state, part.id, controller, false)
        return
      }
      const state = part.type === 'text-end' && states.get(part.id)
      if (state) {
        processBuffer(state, part.id, controller, true)
        if (state.isReasoning)
          controller.enqueue({ type: 'reasoning-end', id: `reasoning-${state.reasoningIdCounter}` })
        states.delete(part.id)
      }
      controller.enqueue(part)
    },
  })
}

/** Makes reasoning of what a model writes between think tags. */
export function thinkTagReasoningMiddleware(): LanguageModelMiddleware {
  return {
    specificationVersion: 'v4',
    async wrapGenerate({ doGenerate }) {
      const result = await doGenerate()
      const content = result.content.flatMap((part): LanguageModelV4Content[] => {
        const pieces = part.type === 'text' ? splitReasoningFromText(part.text) : []
        return pieces.length > 0 ? pieces : [part]
      })
      return { ...result, content }
    },
    async wrapStream({ doStream }) {
      const result = await doStream()
      return { ...result, stream: result.stream.pipeThrough(separateReasoning()) }
    },
  }
}
