/*
 * Runs the think tag middleware around a fake model and compares what comes out, as stream events
 * or as whole content. wrap builds the model from given pieces or content; stream reads the events
 * and writes them as short strings, so that a case is a plain list to compare. The table covers
 * tags that count, tags that are only spoken of, headings and replies that break off; the later
 * tests cover continued replies and whole answers.
 */
import type { LanguageModelV4, LanguageModelV4CallOptions, LanguageModelV4Content, LanguageModelV4StreamPart } from '@ai-sdk/provider'
import { ReadableStream } from 'node:stream/web'
import { wrapLanguageModel } from 'ai'
import { describe, expect, it } from 'vitest'
import { thinkTagReasoningMiddleware } from './thinkTagMiddleware.ts'

const options = { prompt: [] }

/**
 * One fake model serves both ways of asking. The deltas become a single text with id 1, which has
 * its start and end even when there are none.
 */
function wrap({ deltas = [], content = [] }: { deltas?: string[], content?: LanguageModelV4Content[] }) {
  const parts: LanguageModelV4StreamPart[] = [{ type: 'text-start', id: '1' }, ...deltas.map(delta => ({ type: 'text-delta' as const, id: '1', delta })), { type: 'text-end', id: '1' }]
  const model = { specificationVersion: 'v4', doGenerate: async () => ({ content }), doStream: async () => ({ stream: ReadableStream.from(parts) }) } as unknown as LanguageModelV4
  return wrapLanguageModel({ model, middleware: thinkTagReasoningMiddleware() })
}

/** The events in short, pieces of the same kind joined. */
async function stream(deltas: string[], params: LanguageModelV4CallOptions = options) {
  const { stream } = await wrap({ deltas }).doStream(params)
  const events: string[] = []
  for await (const part of stream) {
    // Joining means that a case does not depend on where the middleware cuts its output: 'w' and
    // 'hy' become 'reasoning-delta: why'. A change of kind still begins a new entry, so the order
    // is checked.
    if (!('delta' in part))
      events.push(`${part.type} ${(part as { id: string }).id}`)
    else if (events.at(-1)?.startsWith(`${part.type}: `))
      events.push(events.pop() + part.delta)
    else
      events.push(`${part.type}: ${part.delta}`)
  }
  return events
}

/**
 * Puts each character in a piece of its own, so that a tag arrives in parts.
 */
const letters = (text: string) => text.split('')
/**
 * A pattern that started anew at each blank and ran to the end of the gap would need some 20
 * billion steps.
 */
const gap = ' '.repeat(200_000)
/**
 * The start, text and end of one reasoning section.
 */
const twoReasonings = ['reasoning-start reasoning-0', 'reasoning-delta: why', 'reasoning-end reasoning-0']

describe('think tags', () => {
  // Each row holds a title, the pieces and the full list of events. The sentences in the inner
  // list must come out unchanged as one text. A closing tag that was never opened gives a start
  // and an end with nothing between: what stood before it has already been sent as text and cannot
  // be called back.
  it.each([
    ['cut into letters', letters('<think>why</think>\nBecause 1 < 2'), ['text-start 1', ...twoReasonings, 'text-delta: \nBecause 1 < 2', 'text-end 1']],
    ['between texts, with blanks and capitals', ['So\n< THINK >w', 'hy</ think>', 'yes'], ['text-start 1', 'text-delta: So\n', ...twoReasonings, 'text-delta: yes', 'text-end 1']],
    ['behind a sentence', letters('Sure. <think>why</think> It is 4.'), ['text-start 1', 'text-delta: Sure. ', ...twoReasonings, 'text-delta:  It is 4.', 'text-end 1']],
    ['left open', ['<think>why'], ['text-start 1', ...twoReasonings, 'text-end 1']],
    ['spoken of in code', ['Use `<think>` and `</think>`.\n```\n<think>x</think>\n```'], ['text-start 1', 'text-delta: Use `<think>` and `</think>`.\n```\n<think>x</think>\n```', 'text-end 1']],
    ...[
      'Look for the <think> tag. Then </think> ends it.',
      'The model writes "<think>" or (<think>x</think>).',
      'Some have tags, e.g. <think>x</think>. Few end late. <think> is left open then.',
      'Es sind sog. <think>-Tags. <think>…</think> steht vorn.',
      '**<think>** and „<think>“ begin it, 也可以使用<think>标签。',
      'Mostly\n- <code> and <think>x</think>',
      '1. Write:\n   ```xml\n<think>',
      '````md\n```\n<think>x</think>\n```\n````',
    ].map((text): [string, string[], string[]] => ['spoken of', letters(text), ['text-start 1', `text-delta: ${text}`, 'text-end 1']]),
    ['never opened, behind bold words', ['why **so**</think>yes'], ['text-start 1', 'text-delta: why **so**', 'reasoning-start reasoning-0', 'reasoning-end reasoning-0', 'text-delta: yes', 'text-end 1']],
    ['never opened, behind a sentence', letters('I greet. </think>Hi'), ['text-start 1', 'text-delta: I greet. ', 'reasoning-start reasoning-0', 'reasoning-end reasoning-0', 'text-delta: Hi', 'text-end 1']],
    ['never opened', letters('why</think>yes'), ['text-start 1', 'text-delta: why', 'reasoning-start reasoning-0', 'reasoning-end reasoning-0', 'text-delta: yes', 'text-end 1']],
    ['as headings', letters('\n**[Reasoning]** why\n---\n**[Answer]** Because'), ['text-start 1', 'reasoning-start reasoning-0', 'reasoning-delta:  why', 'reasoning-end reasoning-0', 'text-delta:  Because', 'text-end 1']],
    ['as headings that are spoken of', ['Write **[Reasoning]** x **[Answer]** y'], ['text-start 1', 'text-delta: Write **[Reasoning]** x **[Answer]** y', 'text-end 1']],
    ['as headings, with a long gap', [`**[Reasoning]**why${gap}y<${gap}`, '**[Answer]**yes'], ['text-start 1', 'reasoning-start reasoning-0', `reasoning-delta: why${gap}y<`, 'reasoning-end reasoning-0', 'text-delta: yes', 'text-end 1']],
    ['begun before a long gap', [`a <${gap}b`], ['text-start 1', `text-delta: a <${gap}b`, 'text-end 1']],
    ['only begun', ['a <thi'], ['text-start 1', 'text-delta: a <thi', 'text-end 1']],
  ])('%s', async (_, deltas, events) => {
    expect(await stream(deltas)).toEqual(events)
  })

  it('are text in code that has begun in the first half of a reply', async () => {
    // The last message of the prompt is the half that the reply continues. Its open fence puts the
    // tag inside code, while 'It is ' leaves no code open, so a tag counts.
    const half = { role: 'assistant' as const, content: [{ type: 'text' as const, text: 'So:\n```xml\n' }] }
    expect(await stream(['<think>x</think>'], { prompt: [half] })).toContain('text-delta: <think>x</think>')
    expect(await stream(['<think>why</think>'], { prompt: [{ ...half, content: [{ type: 'text', text: 'It is ' }] }] })).toContain('reasoning-delta: why')
  })

  it('are taken out of a whole answer', async () => {
    const file = { type: 'source', sourceType: 'url', id: '1', url: 'x' } as const
    const { content } = await wrap({ content: [{ type: 'text', text: 'A<think>why</think>\n\nB' }, file] }).doGenerate(options)
    expect(content).toEqual([{ type: 'text', text: 'A' }, { type: 'reasoning', text: 'why' }, { type: 'text', text: 'B' }, file])
    // Nothing has been shown yet, so 'why' can still be made reasoning, unlike in the stream. The
    // line break before 'B' goes too.
    const unopened = await wrap({ content: [{ type: 'text', text: 'why</think>\nB' }] }).doGenerate(options)
    expect(unopened.content).toEqual([{ type: 'reasoning', text: 'why' }, { type: 'text', text: 'B' }])
  })
})
