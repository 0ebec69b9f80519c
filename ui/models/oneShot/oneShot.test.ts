/*
 * Runs single questions against local servers that play a provider, then checks the reading of
 * JSON and the wording of errors with tables of plain inputs. The stores for models and usage are
 * mocked, so the questions reach whatever `provider` holds at that moment. What is learnt about
 * thinking models stays in the module of `generateTextOnce` from one test to the next, which is
 * why the rows about room for thoughts each use a model id of their own.
 */
import type { StandIn } from '#test/world/standIn.ts'
import { createPinia, setActivePinia } from 'pinia'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { createTestModelProvider } from '#test/testModelProvider.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { extractJsonFromModelText } from './extractJson.ts'
import { generateTextOnce } from './generateTextOnce.ts'
import { formatModelAccessErrorMessage, formatModelErrorMessage, isTransientModelError } from './modelErrorMessages.ts'

/**
 * The mocked store reads this only when it is called, so a test has to set it before it asks.
 */
let provider: ReturnType<typeof createTestModelProvider>
vi.mock('../registry/languageModelsRegistryStore.ts', () => ({
  useLanguageModelsRegistryStore: () => ({ untilProviderMoved: async () => {}, findLanguageModelProvider: () => provider, findCoreLanguageModel: ({ id }: { id: string }) => () => ({ coreLanguageModel: provider.metadata.coreLanguageModel(id), languageModelProvider: provider }) }),
}))
vi.mock('../usage/insightsLanguageModelUsageStore.ts', () => ({ useInsightsLanguageModelUsageStore: () => ({ saveInsightsLanguageModelUsage: () => {} }) }))

it('asks one question with its own parameters, and ends with the time or the caller', async () => {
  setActivePinia(createPinia())
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  const server = await startOpenAICompatible()
  onTestFinished(() => server.stop())
  provider = createTestModelProvider({ address: server.address, models: { 'm-ok': {}, 'm-slow': {}, 'm-error': {} } })
  // The saved parameters are there to be overridden in part: a request with temperature 0.2
  // replaces the saved 1, while `topP` 0.5 must still arrive at the server.
  const ask = (id: string, options = {}) => generateTextOnce({ modelInfo: { id, providerId: 'record', modelParams: { temperature: 1, topP: 0.5 } }, systemPrompt: 'Be brief.', userMessage: 'Hello', ...options })
  const chunks: string[] = []
  expect(await ask('m-ok', { temperature: 0.2, maxOutputTokens: 800, userImageDataUrls: ['data:image/png;base64,iVBORw0KGgo='], onTextChunk: (text: string) => chunks.push(text) })).toBe('You said: Hello')
  expect(chunks.at(-1)).toBe('You said: Hello')
  expect(server.requests.at(-1)!.body).toMatchObject({ temperature: 0.2, top_p: 0.5, max_tokens: 800, messages: [{ role: 'system' }, { content: [{ type: 'text', text: 'Hello' }, { type: 'image_url', image_url: { url: 'data:image/png;base64,iVBORw0KGgo=' } }] }] })
  await expect(ask('m-slow', { timeoutMs: 50, timeoutErrorMessage: 'Too slow' })).rejects.toThrow('Too slow')
  // A signal that is already aborted throws its own reason before any request is made.
  await expect(ask('m-ok', { abortSignal: AbortSignal.abort(new Error('Stopped')) })).rejects.toThrow('Stopped')
  await expect(ask('m-error')).rejects.toThrow(/run out of memory/)
})

// The numbers are the limits of all requests that two equal questions cause. With `m-thinks`, 800
// is used up by thoughts, 8192 brings the answer, and the second question starts at 8192.
// `m-small` refuses 8192, so nothing is remembered and both questions go the same way. `m-full` is
// remembered after the first question, then refuses 8192 in the second, which falls back to 800.
it.each([
  ['and remembers that', 'm-thinks', 'A cat', [800, 8192, 8192]],
  ['unless its server refuses that', 'm-small', 'The reply was cut off', [800, 8192, 800, 8192]],
  ['and less again where a longer question leaves none', 'm-full', 'A cat', [800, 8192, 8192, 800]],
])('gives a model more room whose thoughts fill the limit, %s', async (_, id, expected, limits) => {
  setActivePinia(createPinia())
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  const server: StandIn = await startStandIn(({ body: { model, max_tokens: limit } }, response) => {
    // From the third request on, `m-full` turns round: it refuses the high limit and answers
    // within the low one.
    const isFull = model === 'm-full' && server.requests.length > 2
    // No content together with `length` is how a reply looks whose limit went into thoughts; the
    // same without `length` would not be asked again.
    const [content, finish_reason] = limit < 8192 && !isFull ? ['', 'length'] : ['A cat', 'stop']
    return limit >= 8192 && (model === 'm-small' || isFull)
      ? sendJson(response, { error: { message: 'max_tokens is too large' } }, 400)
      : sendJson(response, { id: '1', choices: [{ index: 0, message: { content, reasoning_content: 'Hm' }, finish_reason }] })
  })
  onTestFinished(() => server.stop())
  provider = createTestModelProvider({ address: server.address, models: { [id]: { streaming: false } } })
  for (let question = 0; question < 2; question++) {
    const answer = generateTextOnce({ modelInfo: { id, providerId: 'record' }, systemPrompt: '', userMessage: 'What is it?', maxOutputTokens: 800 })
    // A failure becomes its message here, so that one table can expect answers and errors alike.
    expect(await answer.catch(({ message }: Error) => message)).toContain(expected)
  }
  expect(server.requests.map(({ body }) => body.max_tokens)).toEqual(limits)
})

describe('answers that should be JSON', () => {
  // Put into a JSON string below without any escaping, so its line break, its quotes and its
  // braces all have to be told from those of the object around it.
  const text = 'You are Ada.\nBe "kind", and answer as {"name": "x", "tags": ["y"]}.'
  it.each([
    ['all of it', '{"other": 1}', { other: 1 }],
    ['the object with more of the keys', 'One {"tags": 1} or {"tags": 2, "name": "a } \\" b"} or {"x": [1, 2, 3, 4, 5, 6, 7, 8, 9]}', { tags: 2, name: 'a } " b' }],
    ['a list that never ends', '{"tags": ["Alpha", "alpha", " ", "b\\n"', { tags: ['Alpha', 'alpha', ' ', 'b\n'] }],
    ['a list whose last item is cut off', '{"name": "a", "tags": [{"b": "c"}, {"b": "d', { name: 'a', tags: [{ b: 'c' }] }],
    ['a text with quotes that nobody escaped', '{"name": "a "real"\none", "tags": oops}', { name: 'a "real"\none', tags: 'oops' }],
    ['a text that holds an example, and an object behind it', `Sure!\n\`\`\`json\n{"name": "${text}", "tags": {"a": true}}\n\`\`\`\nIt's done.`, { name: text, tags: { a: true } }],
    ['other quotes, remarks and commas too many', '{\n  // it\'s {new}\n  \'name\': \'Don\'t\', /* "x" */\n  “tags”: [“a”, “b”,],\n}', { name: 'Don\'t', tags: ['a', 'b'] }],
    ['backslashes that escape nothing', '{"name": "\\d in C:\\Users, \\frac{a}{b}", "tags": "\\"a\\"\\tb"}', { name: '\\d in C:\\Users, \\frac{a}{b}', tags: '"a"\tb' }],
    ['an object in a list', '[{"tags": 1}]', { tags: 1 }],
    ['an object under a name, with a line break', '{"persona": {"tags": "a\nb"}}', { tags: 'a\nb' }],
    ['words before it on its line', 'Here it is: {"tags": ["a", "b"], "name": "c', { tags: ['a', 'b'], name: 'c' }],
    ['a form that the model repeats before it answers', 'As {"tags": ["…", …], "name": "…", "size": "…", ...}:\n{"tags": ["a"]}', { tags: ['a'] }],
    ['behind code that reads like JSON', '.a::before { color: red; content: "x"; }\n\n{"tags": ["css"], "name": "a"}', { tags: ['css'], name: 'a' }],
    ['no example in a prompt', 'Here is it:\n```\nYou write {{name:titles}} as in\n{ name: "…", tags: "…" }\n```\nUse {tags: [a]}, too.', undefined],
    ['nothing', 'no', undefined],
    ['behind many pages of formulas', `${'\\frac{a}{b}, as was shown above. '.repeat(3000)}{"name": "a", "size": 2}`, { name: 'a', size: 2 }],
    ['nothing but one sign, as some models end', '{'.repeat(100_000), undefined],
  ])('%s', (_, text, expected) => {
    // The order of the keys matters: an object is taken out of a list or from under a name only if
    // it has the first, `tags`, while the score counts both. In the row with three objects the
    // scores are 1, 2 and 0, so the second wins although the third is longer.
    expect(extractJsonFromModelText(text, ['tags', 'name'])).toEqual(expected)
  })

  // Only the time counts here, not the result. With 10,000 repeats, `{"a":` alone makes 50,000
  // characters that never close, and a search to the end from each bracket or quote would grow
  // with the square of that.
  it.each(['{"a":', '[{"a":', '{a: 1}\n', '"a": "b"\n', '"a": "b{", ', '"a", ', ' \n', '\\'])('come to an end where a model repeats %j', (part) => {
    const start = performance.now()
    extractJsonFromModelText(`{"name": "a", ${part.repeat(10_000)}`, ['tags', 'name'])
    expect(performance.now() - start).toBeLessThan(10_000)
  })
})

// Rows name only the fields they care about, since `toMatchObject` ignores the others. The aborted
// operation and the empty object reach the same fallback by different ways: one matches as
// cancelled, the other has no text at all.
it.each([
  [new DOMException('The operation was aborted', 'AbortError'), { message: 'It failed' }],
  ['This model\'s maximum context length is 8192 tokens', { message: 'Too long', severity: 'warn' }],
  [{ error: { message: 'Invalid API key' } }, { message: formatModelAccessErrorMessage('') }],
  ['Something odd', { message: 'Something odd', severity: 'error' }],
  [{}, { message: 'It failed' }],
])('words a failure in the background: %#', (errorMessage, expected) => {
  expect(formatModelErrorMessage({ errorMessage, contextLimitMessage: 'Too long', tooSlowMessage: 'Too slow', fallbackMessage: 'It failed' })).toMatchObject(expected)
})

// The German text matches no pattern and passes by its reason alone; the second would match "try
// again" but its reason forbids it; the third has no reason, so its word decides.
it.each([
  [{ message: 'Die Antwort brach ab.', reason: 'brokenOff' }, true],
  [{ message: 'Not enough credit. Try again later.', reason: 'noCredit' }, false],
  [{ message: 'Overloaded' }, true],
])('knows by the reason, in any language, whether another try may succeed: %#', (error, expected) => {
  expect(isTransientModelError(error)).toBe(expected)
})
