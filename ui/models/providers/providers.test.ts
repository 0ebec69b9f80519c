import type { ProviderV4 } from '@ai-sdk/provider'
import type { StandIn } from '#test/world/standIn.ts'
import type { ProviderRecord } from '../records/providerRecord.ts'
import type { RegistryModel } from './languageModelProvider.ts'
import { embed, generateText, tool } from 'ai'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { z } from 'zod'
import { createTestModelProvider } from '#test/testModelProvider.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { sendJson, startStandIn } from '#test/world/standIn.ts'
import { buildLanguageModelProvider } from './buildLanguageModelProvider.ts'
import { convertOpenAICompatibleChatRequestToLmStudioRequest as convertRequest, convertLmStudioNativeChatResponseToOpenAICompatibleResponse as convertResponse } from './lmStudioConversion.ts'
import { mergeRegistryModels } from './mergeRegistryModels.ts'
import { applyNativeProviderTools } from './nativeProviderTools.ts'
import { splitInferenceEndpoint } from './splitInferenceEndpoint.ts'

/**
 * A complete record of a compatible server without an endpoint, so tests that call a model bring
 * their own `extras`. Changes replace whole fields and are not merged into them.
 */
function record(changes: Partial<ProviderRecord>): ProviderRecord {
  return { id: 'record', name: 'Mine', providerId: 'openaiCompatible', credentials: null, models: [{ id: 'm-ok', label: 'OK' }], extras: {}, logo: null, createdAt: '2026-01-01', ...changes }
}

describe('a provider made of its record', () => {
  // Shared by the tests of this block: a test that needs a server puts it here, and the hook below
  // stops it even when the test fails. It is cleared afterwards so that a test without a server
  // does not stop the last one again.
  let server: StandIn | undefined
  afterEach(async () => {
    await server?.stop()
    server = undefined
  })

  it('calls its endpoint with the values of environment variables and shows none of them', async () => {
    server = await startOpenAICompatible()
    // The custom headers are JSON within a text. The team's value has quotes of its own, which
    // would break that JSON if they were put in unescaped.
    const credentials = { apiKey: '{VORN_KEY}', customHeaders: '{"X-Team":"{VORN_TEAM}"}' }
    const provider = (await buildLanguageModelProvider(record({ credentials, extras: { inferenceEndpoint: '{VORN_HOST}/v1/' } }), [
      { key: 'KEY', value: 'secret' },
      { key: 'TEAM', value: 'the "best"' },
      { key: 'HOST', value: server.address },
    ])).unwrap()
    expect((await generateText({ model: provider.metadata.coreLanguageModel('m-ok'), prompt: 'Hi' })).text).toBe('You said: Hi')
    expect(server.requests.at(-1)!.headers).toMatchObject({ 'authorization': 'Bearer secret', 'x-team': 'the "best"' })
    // The provider still carries the placeholders, so whatever shows its credentials does not show
    // the values.
    expect(provider.metadata.credentials).toEqual(credentials)
  })

  // Texts are cut to fit, and llama.cpp refuses such a request.
  it('sends no half of an emoji', async () => {
    server = await startOpenAICompatible()
    const provider = (await buildLanguageModelProvider(record({ extras: { inferenceEndpoint: `${server.address}/v1` } }))).unwrap()
    // Three cases in one text: a backslash followed by 'ud83d' as plain characters, a whole emoji,
    // and the first half of one. In JSON the first and the last look nearly alike, yet only the
    // lone half may become U+FFFD.
    const prompt = `C:\\ud83d "😀"\n${'😀'.slice(0, 1)}`
    expect((await generateText({ model: provider.metadata.coreLanguageModel('m-ok'), prompt })).text).toBe('You said: C:\\ud83d "😀"\n\uFFFD')
  })

  // The endpoint is the same for both vendors. One keeps its '/v1', the other is asked under
  // '/api' instead; both keep `region`, while `token` leaves the query and arrives as the bearer
  // key.
  it.each([
    ['openaiCompatible', '/v1/chat/completions?region=eu'],
    ['ollamaRemote', '/api/chat?region=eu'],
  ])('sends the query of its endpoint along to %s, but not the token', async (providerId, path) => {
    // The refusal ends each call at once; the request has been noted by then.
    server = await startStandIn((_, response) => response.writeHead(400).end())
    const provider = (await buildLanguageModelProvider(record({ providerId, extras: { inferenceEndpoint: `${server.address}/v1/?region=eu&token=t` } }))).unwrap()
    await expect(generateText({ model: provider.metadata.coreLanguageModel('m'), prompt: 'Hi', maxRetries: 0 })).rejects.toThrow()
    expect(server.requests.at(-1)).toMatchObject({ path, headers: { authorization: 'Bearer t' } })
  })

  it('asks LM Studio for embeddings where it has them', async () => {
    server = await startOpenAICompatible()
    const provider = (await buildLanguageModelProvider(record({ providerId: 'lmStudio', extras: { inferenceEndpoint: `${server.address}/api/v1` } }))).unwrap()
    // The cast gives access to `embeddingModel`, which the test needs from the vendor's provider.
    const { embeddingModel } = provider.metadata.coreInferenceProvider() as ProviderV4
    expect((await embed({ model: embeddingModel('text-embed-1'), value: 'Hi' })).embedding).toHaveLength(32)
  })

  it('asks Azure through the interface that each model needs', async () => {
    server = await startStandIn((_, response) => response.writeHead(400).end())
    // Only the first model is marked for the Responses API. The paths expected below stand in the
    // same order as these models.
    const models = [{ id: 'a', label: 'A', useResponsesApi: true }, { id: 'b', label: 'B' }]
    const azure = (await buildLanguageModelProvider(record({ providerId: 'azure', credentials: { apiKey: 'k' }, extras: { baseURL: `${server.address}/openai` }, models }))).unwrap()
    for (const { id } of models)
      await expect(generateText({ model: azure.metadata.coreLanguageModel(id), prompt: 'Hi', maxRetries: 0 })).rejects.toThrow()
    expect(server.requests.map(({ path }) => path)).toEqual(['/openai/responses', '/openai/chat/completions'])
  })

  it('asks Azure again through the interface that it names, and remembers it', async () => {
    // Chat requests are refused with a message that names the other interface; everything else
    // gets a 500, so the calls fail either way and only their paths count.
    server = await startStandIn(({ path }, response) => path.includes('/chat/') ? sendJson(response, { error: { message: 'Use the Responses API instead.' } }, 400) : response.writeHead(500).end())
    const azure = (await buildLanguageModelProvider(record({ providerId: 'azure', credentials: { apiKey: 'k' }, extras: { baseURL: `${server.address}/openai` } }))).unwrap()
    // The first call makes two requests: chat, then responses. The second call for the same model
    // and the one for a model not asked before go straight to responses, which makes one chat
    // request and three others. Retries must be off, since a 500 would otherwise be tried again
    // and spoil the count.
    for (const id of ['mine', 'mine', 'gpt-5.4-mini'])
      await expect(generateText({ model: azure.metadata.coreLanguageModel(id), prompt: 'Hi', maxRetries: 0 })).rejects.toThrow()
    expect(server.requests.map(({ path, body }) => [path, body.store])).toEqual([['/openai/chat/completions', undefined], ...Array.from({ length: 3 }, () => ['/openai/responses', false])])
  })

  it.each(['groq', 'azure'])('takes what open models think at %s out of their text', async (providerId) => {
    // The thoughts stand within the content, between tags, and not in a field of their own. The
    // caller has to get them apart: 'So' as reasoning and 'Yes' as text.
    const message = { role: 'assistant', content: '<think>So</think>Yes' }
    server = await startStandIn((_, response) => sendJson(response, { id: 'c', created: 1, model: 'm', choices: [{ index: 0, message, finish_reason: 'stop' }] }))
    const provider = (await buildLanguageModelProvider(record({ providerId, credentials: { apiKey: 'k' }, extras: { inferenceEndpoint: server.address } }))).unwrap()
    const { text, reasoningText } = await generateText({ model: provider.metadata.coreLanguageModel('m'), prompt: 'Hi' })
    expect({ text, reasoningText }).toEqual({ text: 'Yes', reasoningText: 'So' })
  })

  it('does without the summary of the reasoning where the account gets none', async () => {
    const refusal = { error: { message: 'Your organization must be verified to generate reasoning summaries.', param: 'reasoning.summary' } }
    // Refuses the summary for as long as one is asked for, and anything else with 'Other'. That
    // the caller sees 'Other' shows that the request was sent again without the summary.
    server = await startStandIn(({ body }, response) => sendJson(response, body.reasoning.summary ? refusal : { error: { message: 'Other' } }, 400))
    const provider = (await buildLanguageModelProvider(record({ providerId: 'openai', credentials: { apiKey: 'k' }, extras: { inferenceEndpoint: server.address } }))).unwrap()
    const providerOptions = { openai: { reasoningSummary: 'auto', reasoningEffort: 'low' } }
    for (let attempt = 0; attempt < 2; attempt++)
      await expect(generateText({ model: provider.metadata.coreLanguageModel('gpt-5'), prompt: 'Hi', maxRetries: 0, providerOptions })).rejects.toThrow('Other')
    // Two calls, three requests: the first call asks with the summary and then without it, the
    // second leaves it out from the start. The effort stays in all of them.
    expect(server.requests.map(({ body }) => body.reasoning)).toEqual([{ effort: 'low', summary: 'auto' }, { effort: 'low' }, { effort: 'low' }])
  })

  it.each([
    'https://my.openai.azure.com/',
    'https://my.openai.azure.com/openai/deployments/gpt-4o/chat/completions?api-version=2025-01-01-preview',
    'https://my.openai.azure.com/openai/v1/responses',
  ])('asks Azure for all models at the address that it shows: %s', async (baseURL) => {
    // These addresses lie outside this machine, so `fetch` itself is replaced and nothing goes
    // out. This happens before the provider is built, so it does not matter when the provider
    // picks up `fetch`.
    const request = vi.fn(async (_: string) => new Response('{}', { status: 400 }))
    vi.stubGlobal('fetch', request)
    const azure = (await buildLanguageModelProvider(record({ providerId: 'azure', credentials: { apiKey: 'k' }, extras: { baseURL } }))).unwrap()
    await expect(generateText({ model: azure.metadata.coreLanguageModel('a'), prompt: 'Hi', maxRetries: 0 })).rejects.toThrow()
    vi.unstubAllGlobals()
    // The deployment's name and the old version in the address must be gone. The query may be
    // missing or name 'v1', but nothing else.
    expect(request.mock.calls[0]![0]).toMatch(/^https:\/\/my\.openai\.azure\.com\/openai\/v1\/chat\/completions(?:\?api-version=v1)?$/)
  })

  // Building reports its failures as a result and does not throw, so the outcome is compared as an
  // object. 'localhost' fails because it has no scheme.
  it.each([
    ['an unknown vendor', { providerId: 'nobody' }, 'Failed to create provider'],
    ['no endpoint', { extras: {} }, 'Missing inference endpoint'],
    ['an endpoint that is no address', { extras: { inferenceEndpoint: 'localhost' } }, 'is no web address'],
  ])('fails with %s', async (_, changes, message) => {
    expect(await buildLanguageModelProvider(record(changes))).toMatchObject({ isErr: true, error: { message: expect.stringContaining(message) } })
  })

  it('says that its vendor makes no pictures', async () => {
    const provider = (await buildLanguageModelProvider(record({ providerId: 'deepseek', credentials: { apiKey: 'k' } }))).unwrap()
    // Building such a provider succeeds; only asking it for an image model throws. It throws at
    // once and not through a promise, hence the function around the call.
    expect(() => provider.metadata.imageGenerationModel('x')).toThrow('Image generation is not supported by provider "deepseek"')
  })
})

describe('what the user has set for a model', () => {
  // The empty list of efforts says that the model cannot think, which differs from having no list:
  // only a list overrules the `thinking` of the user's entry.
  const offered = (id: string): RegistryModel => ({ id, name: id, providerId: 'r', providerSpecificId: `r::${id}`, metadata: { label: id, icon: 'vendor', supportedReasoningEfforts: [] } })
  const factoryModels = ['a', 'b', 'c'].map(offered)

  it('shows only what a team has assigned', () => {
    const recordModels = [{ id: 'b', label: 'Bee', purpose: { thinking: true, text: true } }]
    // An ordinary record keeps all three models although it has an entry for one only.
    expect(mergeRegistryModels({ factoryModels, recordModels, extras: {} })).toHaveLength(3)
    // With a team's record only 'b' is left. Its entry says `thinking: true`, but the vendor's
    // empty list of efforts turns that to false, while `text` stays. Neither side knows a context
    // size, so it is null.
    expect(mergeRegistryModels({ factoryModels, recordModels, extras: { source: 'teamVirtual' } })).toMatchObject([{ id: 'b', metadata: { label: 'Bee', purpose: { text: true, thinking: false }, maxContextSize: null } }])
    // The entry for 'b' names no context size, so the vendor's must survive the merge.
    const known = factoryModels.map(model => ({ ...model, metadata: { ...model.metadata, maxContextSize: 400_000 } }))
    expect(mergeRegistryModels({ factoryModels: known, recordModels, extras: {} })[1]!.metadata.maxContextSize).toBe(400_000)
  })

  // The model's own logo comes first, then the record's, then the vendor's. 'a' has its own in
  // both cases; 'b' and 'c' take the record's unless the cascade is switched off.
  it.each([
    [{}, ['mine', 'record', 'record']],
    [{ logoCascade: false }, ['mine', 'vendor', 'vendor']],
  ])('takes the nearest logo with %o', (extras, icons) => {
    const models = mergeRegistryModels({ factoryModels, recordModels: null, extras, modelLogos: { a: 'mine' }, recordLogo: 'record' })
    expect(models.map(({ metadata }) => metadata.icon)).toEqual(icons)
  })
})

it('adds the vendor\'s own tools that are switched on, but none over the caller\'s', () => {
  // Stands in for a vendor's factory and gives back its name and options, so the result shows
  // which factory was called and with what.
  const made = (name: string) => (options: object) => ({ name, options })
  // There is no plain `webSearch` here, so the search has to be found under the next name in its
  // list of factories.
  const languageModelProvider = createTestModelProvider({ vendorId: 'anthropic', vendor: { languageModel: () => {} }, models: {}, extras: { providerTools: { webSearch_20250305: made('search'), webFetch_20250910: made('fetch') } } })
  const own = tool({ inputSchema: z.object({}) })
  const nativeToolsConfig = { webSearch: { maxUses: 5 }, webFetch: true, codeExecution: false }
  // The search gets the user's record as its options. Fetching is switched on too, but the
  // caller's `web_fetch` wins, and `false` keeps code execution out.
  expect(applyNativeProviderTools({ languageModelProvider, nativeToolsConfig, tools: { web_fetch: own } })).toEqual({ web_search: { name: 'search', options: { maxUses: 5 } }, web_fetch: own })
})

describe('the translation for LM Studio', () => {
  it('writes the conversation as one text', () => {
    expect(convertRequest({ model: 'm', messages: [{ role: 'user', content: 'hi' }], reasoning_effort: 'none' })).toEqual({ model: 'm', input: 'User: hi', store: false, reasoning: 'off' })
    // The system message moves out of the transcript. The image leaves only its mark, the
    // assistant's null content adds no paragraph beside the tool call, and the empty tool result
    // is still written down.
    expect(convertRequest({
      model: 'm',
      stream: true,
      max_tokens: 5,
      messages: [
        { role: 'system', content: 'Be brief' },
        { role: 'user', content: [{ type: 'text', text: 'Look' }, { type: 'image_url' }] },
        { role: 'assistant', content: null, tool_calls: [{ id: '1', function: { name: 'find', arguments: '{"a":1}' } }] },
        { role: 'tool', tool_call_id: '1', content: '' },
      ],
    })).toEqual({
      model: 'm',
      stream: true,
      store: false,
      max_output_tokens: 5,
      system_prompt: 'Be brief',
      input: 'User: Look\n[Image]\n\nAssistant: [Tool Call] find id=1 args={"a":1}\n\nTool(1): [No Content]',
    })
  })

  it('reads text, reasoning and usage of an answer', () => {
    // The reasoning item holds a plain text, the message a list of parts. The id is made from
    // `created`, the model is the fallback, the total is 2 + 3, and without a reason or a limit
    // the reply counts as stopped.
    const answer = convertResponse({ fallbackModelId: 'm', responseBody: { created: 7, output: [{ type: 'reasoning', content: 'hm' }, { type: 'message', content: [{ type: 'output_text', text: 'Hi' }] }], stats: { input_tokens: 2, total_output_tokens: 3 } } })
    expect(answer).toMatchObject({ id: 'chatcmpl-7', model: 'm', choices: [{ finish_reason: 'stop', message: { content: 'Hi', reasoning: 'hm' } }], usage: { prompt_tokens: 2, completion_tokens: 3, total_tokens: 5 } })
  })
})

// A token may stand in the query, where it is decoded and the other parameters stay, or in the
// place of a user name. 'h:1' does parse as a URL, with 'h' as its scheme, but is no web address,
// so nothing is taken from it.
it.each([
  ['http://h:1/api/?token=a%20b&x=1', { baseURL: 'http://h:1/api/?x=1', token: 'a b' }],
  ['http://key@h/', { baseURL: 'http://h', token: 'key' }],
  ['h:1', {}],
])('takes the token out of %s', (endpoint, parts) => {
  expect(splitInferenceEndpoint(endpoint)).toEqual(parts)
})
