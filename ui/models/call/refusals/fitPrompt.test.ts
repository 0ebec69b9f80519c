/*
 * Runs the mends for refused prompts against a simulated server and looks at what it is asked
 * next. `modelThat` records each prompt and refuses it as the test's function says;
 * `askAgainMiddleware` hands the refusal to `fitPrompt` or `withoutPictures`, which return a
 * changed prompt or give up. The number of recorded prompts thus shows whether a refusal was
 * understood, and the last one shows what was left out. Tests that need no refusal call
 * `shortenPrompt` and `withoutCopies` directly.
 */
import type { LanguageModelV4, LanguageModelV4CallOptions, LanguageModelV4Prompt, LanguageModelV4StreamPart } from '@ai-sdk/provider'
import { APICallError } from '@ai-sdk/provider'
import { wrapLanguageModel } from 'ai'
import { describe, expect, it, vi } from 'vitest'
import { CREW_GOES_ON, GO_ON, OPENING, openingOf } from '../request/ownPrompts.ts'
import { askAgainMiddleware } from './askAgain.ts'
import { fitPrompt } from './fitPrompt.ts'
import { shortenPrompt } from './shortenPrompt.ts'
import { withoutCopies } from './withoutCopies.ts'
import { withoutPictures } from './withoutPictures.ts'

const user = (text: string): LanguageModelV4Prompt[number] => ({ role: 'user', content: [{ type: 'text', text }] })
const assistant = (text: string): LanguageModelV4Prompt[number] => ({ role: 'assistant', content: [{ type: 'text', text }] })
const picture = { type: 'file', mediaType: 'image/png', data: { type: 'data', data: 'iVBO' } } as const

/** A model whose server refuses a prompt when `refuses` says what is wrong with it. */
function modelThat(refuses: (prompt: LanguageModelV4Prompt) => { status?: number, said: string } | undefined, { refusesInStream = false } = {}) {
  // Filled before the refusal is decided, so refused prompts count as well, and `asked.length` is
  // already 1 while the first one is judged.
  const asked: LanguageModelV4Prompt[] = []
  function answer({ prompt }: LanguageModelV4CallOptions) {
    asked.push(prompt)
    const refusal = refuses(prompt)
    if (refusal && !refusesInStream)
      throw new APICallError({ message: 'Bad Request', url: '', requestBodyValues: {}, statusCode: refusal.status ?? 400, responseBody: refusal.said })
    // A refusal that gets this far was not thrown: it comes as an error part after `stream-start`,
    // as from a server that has already begun its answer.
    const parts: LanguageModelV4StreamPart[] = [{ type: 'stream-start', warnings: [] }, refusal ? { type: 'error', error: refusal.said } : { type: 'text-delta', id: '1', delta: 'Hi' }]
    const stream = new ReadableStream<LanguageModelV4StreamPart>({
      start(controller) {
        parts.forEach(part => controller.enqueue(part))
        controller.close()
      },
    })
    return { stream }
  }
  return { asked, model: { specificationVersion: 'v4', provider: 'x', modelId: 'x', supportedUrls: {}, doStream: async (params: LanguageModelV4CallOptions) => answer(params) } as unknown as LanguageModelV4 }
}

/**
 * Counts four characters of JSON as one token. Servers in these tests refuse by this measure and
 * name its figures, so that a shortened prompt is judged in the same way as the first.
 */
const tokensOf = (prompt: LanguageModelV4Prompt) => Math.ceil(JSON.stringify(prompt).length / 4)
/**
 * Some 15,500 characters, or about 3,900 tokens. The question stands at the very end, so a cut
 * that took the end would lose it.
 */
const longDocument = user(`${'Each party pays its own costs. '.repeat(500)}Who pays?`)

async function partsOf(model: LanguageModelV4, prompt: LanguageModelV4Prompt) {
  const { stream } = await model.doStream({ prompt })
  return Array.fromAsync(stream as unknown as AsyncIterable<LanguageModelV4StreamPart>)
}

describe('a prompt that its server refuses as too long', () => {
  // The last column is how often the prompt may be shortened. Once is enough where a pattern finds
  // both figures: of 3,891 tokens with room for 1,000, a quarter of the room is left for the
  // reply, and 750 / 3,891 * 0.95 keeps about 18 percent. The row without its length lacks the
  // brackets that the pattern for Gemini needs, so it is treated like a refusal without figures.
  it.each([
    ['llama.cpp', (tokens: number) => `{"error":{"type":"exceed_context_size_error","n_prompt_tokens":${tokens},"n_ctx":1000}}`, 1],
    ['LM Studio', (tokens: number) => `greater than the context length (n_keep: ${tokens}\\u003e= n_ctx: 1000)`, 1],
    ['OpenAI', (tokens: number) => `maximum context length is 1000 tokens. However, your messages resulted in ${tokens} tokens.`, 1],
    ['Anthropic', (tokens: number) => `prompt is too long: ${tokens} tokens > 1000 maximum`, 1],
    ['Gemini', (tokens: number) => `The input token count (${tokens}) exceeds the maximum number of tokens allowed (1000).`, 1],
    ['Gemini without its length', () => 'The input token count exceeds the maximum number of tokens allowed 1000.', 4],
    ['one that tells no figures', () => 'Your input exceeds the context window of this model.', 4],
  ])('is shortened until it fits: %s', async (_, said, tries) => {
    const { asked, model } = modelThat(prompt => tokensOf(prompt) > 1000 ? { said: said(tokensOf(prompt)) } : undefined)
    // Without figures a third goes each time.
    const document = tries === 1 ? longDocument : user(`${'Each party pays its own costs. '.repeat(300)}Who pays?`)
    const onShortened = vi.fn()
    await partsOf(wrapLanguageModel({ model, middleware: askAgainMiddleware([fitPrompt({ onShortened })]) }), [document])
    expect(asked.length).toBeLessThanOrEqual(tries + 1)
    // Guards against cutting too much: a prompt of a few words would fit as well, but half of the
    // room must still be used.
    expect(tokensOf(asked.at(-1)!)).toBeGreaterThan(500)
    expect(JSON.stringify(asked.at(-1))).toMatch(/content truncated.*Who pays\?/)
    // The first report has the figures of the whole document, since it is made before anything is
    // cut. Without figures it is an empty object, which still tells that the prompt was shortened.
    expect(onShortened.mock.calls[0]).toEqual([tries === 1 ? { promptTokens: tokensOf([document]), contextSize: 1000 } : {}])
  })

  it('is shortened, too, where the server refuses after it has begun to answer', async () => {
    const { model } = modelThat(prompt => tokensOf(prompt) > 1000 ? { said: `n_keep: ${tokensOf(prompt)}>= n_ctx: 1000` } : undefined, { refusesInStream: true })
    const parts = await partsOf(wrapLanguageModel({ model, middleware: askAgainMiddleware([fitPrompt({})]) }), [longDocument])
    // Nothing of the refused answer may reach the caller: a second `stream-start` or an error part
    // would make this list longer.
    expect(parts.map(({ type }) => type)).toEqual(['stream-start', 'text-delta'])
  })

  // The last column counts all requests. Where nothing helps there are five, the first and the
  // four `tries` that are the default, and then the server's own error comes through. The status
  // 429 speaks of tokens too, but a shorter prompt is no answer to it.
  it.each([
    ['"none" is chosen', 'none', { said: 'n_prompt_tokens: 5000, n_ctx: 1000' }, 1],
    ['nothing helps', undefined, { said: 'n_prompt_tokens: 5000, n_ctx: 1000' }, 5],
    ['it is about something else', undefined, { said: 'The model has run out of memory' }, 1],
    ['it is about how often one asks', undefined, { status: 429, said: 'Too many tokens, please wait' }, 1],
  ])('fails where %s', async (_, strategy, refusal, requests) => {
    const { asked, model } = modelThat(() => refusal)
    await expect(partsOf(wrapLanguageModel({ model, middleware: askAgainMiddleware([fitPrompt({ strategy })]) }), [longDocument])).rejects.toThrow('Bad Request')
    expect(asked).toHaveLength(requests)
  })
})

describe('what is left of a long conversation', () => {
  // Each turn has 606 characters of text, so a length of 2000 has room for three whole turns at
  // most: 1,818 characters, where four would have 2,424.
  const turns = Array.from({ length: 9 }, (_, n) => [user(`Q${n} ${'a'.repeat(300)}`), assistant(`A${n} ${'b'.repeat(300)}`)]).flat()
  const answer = assistant(`A9 ${'c'.repeat(900)}`)
  // Reduces each message to its first mark, such as `Q7`. Messages without one, such as `GO_ON` or
  // `OPENING`, become `undefined` but keep their place in the list.
  const beginnings = (prompt: LanguageModelV4Prompt) => prompt.map(message => JSON.stringify(message).match(/[QAS]\d/)?.[0])

  // The third column is `forgetsFirst`, which `fitPrompt` sets for `truncate-old`: without it the
  // first turn stays and the gap comes after it. A prompt of the app's own, such as `GO_ON`, does
  // not stand alone: `A8` stays before it, and `Q8` before that. In the last row all messages from
  // `Q9` on remain, although the three answers of the crew alone have 2,700 characters.
  it.each([
    ['the first turn and the latest', [...turns, user('Q9')], false, ['S0', 'Q0', 'A0', 'Q7', 'A7', 'Q8', 'A8', 'Q9']],
    ['the latest turns', [...turns, user('Q9')], true, ['S0', 'Q6', 'A6', 'Q7', 'A7', 'Q8', 'A8', 'Q9']],
    ['half a reply with its prompt', [...turns, user(GO_ON)], true, ['S0', 'Q7', 'A7', 'Q8', 'A8', undefined]],
    ['the question that a crew is answering', [...turns, user(`Q9\n\n${openingOf('Ada')}`), answer, user(openingOf('Bob')), answer, user(OPENING), answer, user(CREW_GOES_ON)], false, ['S0', 'Q0', 'A0', 'Q9', 'A9', undefined, 'A9', undefined, 'A9', undefined]],
  ])('%s', (_, messages, forgetsFirst, expected) => {
    expect(beginnings(shortenPrompt([{ role: 'system', content: 'S0' }, ...messages], 2000, forgetsFirst))).toEqual(expected)
  })

  it('keeps a part of a document that was asked about before', () => {
    const kept = shortenPrompt([user('Hello'), assistant('Hi'), longDocument, assistant('Each party.'), user('And when?')], 2000, false)
    expect(kept).toHaveLength(5)
    // The bound lies above 2000 because the JSON puts some 50 characters of roles and keys around
    // each of the five texts.
    expect(JSON.stringify(kept).length).toBeLessThan(2400)
  })

  it('keeps a part of each attached file below its name, in whole rows', () => {
    // Makes nearly 12,000 characters for each file, so the two together have more than twice the
    // 10,000 that are allowed, and both must be cut.
    const rows = Array.from({ length: 1000 }, (_, n) => `${n}\t${n * 12_345}`)
    const files = ['Draft 6', 'Draft 7'].map(name => `<FILE_NAME>\n${name}\n</FILE_NAME>\n<FILE_CONTENT>\n${rows.join('\n')}\n</FILE_CONTENT>`)
    const [kept] = shortenPrompt([user(`${files.join('\n')}\nWhich is newer?`)], 10_000, false)
    const text = (kept!.content[0] as { text: string }).text
    // Both files must keep their name, their first row and their last, so the cut lies in the
    // middle of each. A cut through the text as a whole could take the end of one file and the
    // name of the next.
    expect(text).toMatch(/^<FILE_NAME>\nDraft 6\n.*\n<FILE_CONTENT>\n0\t0\n[\s\S]*\n999\t12332655\n<\/FILE_CONTENT>\n<FILE_NAME>\nDraft 7\n.*\n<FILE_CONTENT>\n0\t0\n[\s\S]*\n999\t12332655\n<\/FILE_CONTENT>\nWhich is newer\?$/)
    // Finds rows that were cut in two: what is left of one, such as `999` with half of its number,
    // begins with a digit but is not in `rows`.
    expect(text.match(/^\d.*/gm)!.filter(row => !rows.includes(row))).toEqual([])
    expect(text.length).toBeLessThan(10_000)
  })

  it('mostly begins as it did for the last prompt, so that the server need not read it again', () => {
    // Each further turn adds 108 characters of text. If the document got exactly what the others
    // leave, it would be cut elsewhere in each of the nine prompts, and a server that keeps what
    // it has read could use none of it again.
    const prompts = Array.from({ length: 9 }, (_, n) => [longDocument, ...Array.from({ length: n }, () => [assistant('Each party.'.repeat(9)), user('And when?')]).flat()])
    expect(new Set(prompts.map(prompt => JSON.stringify(shortenPrompt(prompt, 8000, false)[0]))).size).toBeLessThan(4)
  })

  it('also begins so where the server tells no figures', async () => {
    const begins = new Set<string>()
    // Even 100 turns make about 5,400 tokens, so each of these 20 conversations is refused at
    // first. The first message of the last request shows where the cut lies, as `truncate-old`
    // takes away from the beginning. Two thirds of a growing length would move it again and again;
    // rounded down, it stays for several turns.
    for (let turns = 100; turns < 120; turns++) {
      const conversation = Array.from({ length: turns }, (_, n) => [user(`Q${n}`), assistant('A'.repeat(100))]).flat()
      const { asked, model } = modelThat(prompt => tokensOf(prompt) > 5000 ? { said: 'Your input exceeds the context window of this model.' } : undefined)
      await partsOf(wrapLanguageModel({ model, middleware: askAgainMiddleware([fitPrompt({ strategy: 'truncate-old' })]) }), [...conversation, user('And now?')])
      begins.add(JSON.stringify(asked.at(-1)![0]))
    }
    expect(begins.size).toBeLessThan(6)
  })

  it.each([
    ['in the first request', false, ['Q0']],
    ['once the server has refused the copies', true, ['Q0', 'Q1', 'Q2', 'Q3', 'Q4']],
  ])('has a file once that was attached to several prompts, %s', async (_, sendsCopies, first) => {
    // The file has 6,800 characters and each answer 3,000. Even with the file sent once, that is
    // more than 4,000 tokens, so both rows are refused once. The last answer is taken off, so that
    // the conversation ends with a question.
    const questions = Array.from({ length: 5 }, (_, n) => [user(`Q${n}\n<FILE_CONTENT>\n${'Each party pays. '.repeat(400)}\n</FILE_CONTENT>`), assistant('A'.repeat(3000))]).flat().slice(0, -1)
    const { asked, model } = modelThat(prompt => tokensOf(prompt) > 4000 ? { said: `n_prompt_tokens: ${tokensOf(prompt)}, n_ctx: 4000` } : undefined)
    await partsOf(wrapLanguageModel({ model, middleware: askAgainMiddleware([fitPrompt({ strategy: 'truncate-old', sendsCopies })]) }), questions)
    // Looks for 99 of the 400 repeats, so that a file counts even if a part of it was cut, while a
    // message whose copy was left out does not.
    const withFile = asked.map(prompt => beginnings(prompt.filter(message => JSON.stringify(message).includes('Each party pays. '.repeat(99)))))
    // After shortening, `Q3` has the file, also where only `Q0` had it in the first request.
    // Dropping `Q0` must not take the file away from the questions that remain.
    expect(withFile).toEqual([first, ['Q3']])
  })

  it('tells two drafts apart that have the same name and beginning', () => {
    const draft = (price: number) => user(`<FILE_NAME>\nContract.docx\n</FILE_NAME>\n<FILE_CONTENT>\n${'Each party pays. '.repeat(100)}${price}\n</FILE_CONTENT>`)
    const sent = withoutCopies([draft(1), draft(1), draft(2), draft(2), draft(1)])
    // Reads the price, the digit right before the closing tag; a message whose copy was left out
    // has none. Draft 1 is sent again at the end, although it was sent before, because draft 2
    // came in between.
    expect(sent.map(message => /\d(?=\n<)/.exec((message.content[0] as { text: string }).text)?.[0])).toEqual(['1', undefined, '2', undefined, '1'])
  })

  it('cuts the answers of tools, and neither calls nor pictures nor signed thoughts', () => {
    // The signature belongs to exactly this text, and the vendor refuses a thought that was
    // changed, so it has to stay whole however long it is.
    const signed = { type: 'reasoning', text: 'c'.repeat(900), providerOptions: { anthropic: { signature: 's' } } } as const
    const call = { type: 'tool-call', toolCallId: '1', toolName: 'look', input: { path: 'd'.repeat(900) } } as const
    const result = (value: unknown) => ({ type: 'tool-result', toolCallId: '1', toolName: 'look', output: { type: 'json', value } }) as never
    const kept = shortenPrompt([user('Look'), { role: 'assistant', content: [signed, call] }, { role: 'tool', content: [result({ rows: 'e'.repeat(20_000) }), result({ ok: true })] }, { role: 'user', content: [picture] }], 8000, true)
    // The long answer turns from `json` into `text`, since JSON with a piece cut out can no longer
    // be read as such. The short one beside it keeps its type and value.
    expect(kept).toMatchObject([user('Look'), { content: [signed, call] }, { content: [{ output: { type: 'text', value: expect.stringContaining('truncated') } }, result({ ok: true })] }, { content: [picture] }])
    expect(JSON.stringify(kept).length).toBeLessThan(8000)
  })
})

const question: LanguageModelV4Prompt = [{ role: 'user', content: [{ type: 'text', text: 'Who?' }, picture] }]

it('asks a model that cannot see once more without the pictures', async () => {
  // The status is 500 here, not the usual 400: what counts is what the server says.
  const { asked, model } = modelThat(prompt => JSON.stringify(prompt).includes('image/png') ? { status: 500, said: 'image input is not supported - hint: you may need to provide the mmproj' } : undefined)
  const onLeftOut = vi.fn()
  await partsOf(wrapLanguageModel({ model, middleware: askAgainMiddleware([withoutPictures(onLeftOut)]) }), question)
  expect(asked).toHaveLength(2)
  // The note joins the text before it, so the message has one text part and no second one.
  expect(asked[1]).toEqual([{ role: 'user', content: [{ type: 'text', text: 'Who?\n\n[A picture that you cannot see; the user sees it]' }] }])
  expect(onLeftOut).toHaveBeenCalledOnce()
})

// The last column is 2 where the refusal means that the model takes no pictures at all, and 1
// where another request would not help: the server minds the size or format of this picture, or
// there was none to leave out.
it.each([
  ['DeepSeek', 'Failed to deserialize the JSON body into the target type: messages[1]: unknown variant `image_url`, expected `text` at line 1 column 99', question, 2],
  ['OpenAI', 'Invalid content type. image_url is only supported by certain models.', question, 2],
  ['OpenRouter', 'No endpoints found that support image input', question, 2],
  ['Ollama', 'this model is missing data required for image input', question, 2],
  ['Bedrock', 'This model doesn\'t support the image content block that you provided.', question, 2],
  ['vLLM', 'At most 0 image(s) may be provided in one prompt.', question, 2],
  ['one that wants plain text', 'messages.0.content must be a string', question, 2],
  ['MLX', 'Only \'text\' content type is supported.', question, 2],
  ['one that finds a picture too large', 'image exceeds 5 MB maximum', question, 1],
  ['one that does not know its format', 'unsupported image', question, 1],
  ['one that says so at length', 'The model does not support image format webp', question, 1],
  ['one that got no picture', 'messages.0.content must be a string', [user('Who?')], 1],
])('knows from its server whether a model cannot see: %s', async (_, message, prompt, requests) => {
  // Refuses the first request, and later ones only if they bring the same prompt again. A changed
  // prompt is answered, so a second request ends the exchange.
  const { asked, model } = modelThat(sent => asked.length === 1 || sent === prompt ? { said: JSON.stringify({ error: { message } }) } : undefined)
  await partsOf(wrapLanguageModel({ model, middleware: askAgainMiddleware([withoutPictures()]) }), prompt).catch(() => {})
  expect(asked).toHaveLength(requests)
})

describe('a model that sees only so many pictures', () => {
  const shown = (count: number): LanguageModelV4Prompt[number] => ({ role: 'user', content: [{ type: 'text', text: 'Look' }, ...Array.from<typeof picture>({ length: count }).fill(picture)] })
  // Four pictures in all: one, two and one, in the order of the user's messages.
  const conversation = [shown(1), assistant('A cat.'), shown(2), assistant('Two.'), shown(1)]

  // The last column counts the pictures in each user message of the second request. They are kept
  // from the end: a maximum of 3 leaves the last one and both before it, `[0, 2, 1]`, and a
  // maximum of 2 splits the middle message, `[0, 1, 1]`. Four pictures are within a maximum of 9,
  // so that refusal has another reason and no second request follows.
  it.each([
    ['vLLM', 'At most 1 image(s) may be provided in one prompt.', [0, 0, 1]],
    ['Groq', 'Too many images in request: 4 \\u003e 3', [0, 2, 1]],
    ['one that names its maximum', 'Too many images in request. The maximum is 2.', [0, 1, 1]],
    ['GLM', 'messages.content.type is invalid, allowed values: [\'text\']', [0, 0, 0]],
    ['one that takes them all', 'a maximum of 9 images', undefined],
  ])('gets the latest of them: %s', async (_, said, expected) => {
    const { asked, model } = modelThat(() => asked.length === 1 ? { said } : undefined)
    await partsOf(wrapLanguageModel({ model, middleware: askAgainMiddleware([withoutPictures()]) }), conversation).catch(() => {})
    expect(asked[1]?.flatMap(({ role, content }) => role === 'user' ? [content.filter(({ type }) => type === 'file').length] : [])).toEqual(expected)
  })

  // Both pictures belong to the latest message, and with a maximum of 1 one of them would have to
  // go. The refusal is passed on instead, whereas pictures of earlier messages may be left out.
  it('is not asked about pictures that it did not get', async () => {
    const { asked, model } = modelThat(() => ({ said: 'At most 1 image(s) may be provided in one prompt.' }))
    await expect(partsOf(wrapLanguageModel({ model, middleware: askAgainMiddleware([withoutPictures()]) }), [shown(2)])).rejects.toThrow('Bad Request')
    expect(asked).toHaveLength(1)
  })
})
