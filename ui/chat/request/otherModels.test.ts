/*
 * Sends one conversation, holding replies as three other models leave them, through the request
 * middlewares and on to a model of each listed vendor. Each run starts a test server, builds a
 * provider that points to it and puts that provider behind a mocked registry, so the messages take
 * the way through the vendor's own client. `provider` and `server` are shared between the mock,
 * the test and the cleanup, and the test must set both before it starts to stream.
 */
import type { StandIn } from '#test/world/standIn.ts'
import type { LanguageModelProvider } from '#ui/models/providers/languageModelProvider.ts'
import type { MessageNode } from '../tree/messageNode.ts'
import type { ReplyContext } from './requestContext.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { startAnthropic } from '#test/world/anthropic.ts'
import { startBedrock } from '#test/world/bedrock.ts'
import { startGemini } from '#test/world/gemini.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { startOpenAIResponses } from '#test/world/openaiResponses.ts'
import { useMessageStreaming } from '#ui/models/call/useMessageStreaming.ts'
import { buildLanguageModelProvider } from '#ui/models/providers/buildLanguageModelProvider.ts'
import { runRequestMiddlewares } from './runRequestMiddlewares.ts'

let provider: LanguageModelProvider
// Vitest lifts this call above the imports, so the factory must not read `provider` itself. Only
// the innermost function does, when a model is looked up, and by then the test has assigned it.
vi.mock('#ui/models/registry/languageModelsRegistryStore.ts', () => ({
  useLanguageModelsRegistryStore: () => ({
    untilProviderMoved: async () => {},
    // Whatever id is asked for, the model comes from the provider of the current run.
    findCoreLanguageModel: ({ id }: { id: string }) => (settings: Record<string, unknown>) => ({ coreLanguageModel: provider.metadata.coreLanguageModel(id, settings), languageModelProvider: provider }),
  }),
}))
vi.mock('#ui/models/usage/insightsLanguageModelUsageStore.ts', () => ({ useInsightsLanguageModelUsageStore: () => ({ saveInsightsLanguageModelUsage: () => {} }) }))

let server: StandIn
beforeEach(async () => {
  for (const level of ['debug', 'info'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  await openTestWorkspaceDb()
  setActivePinia(createPinia())
})
// Runs after a failed expectation too, so that no server outlives its case.
afterEach(() => server.stop())

/**
 * The id is made of role and model, so the user nodes here share one id; a case that looks nodes
 * up by id would have to set its own.
 */
const node = (role: string, content: object[], modelId?: string) => ({ id: `${role} ${modelId}`, role, content, children: [], extras: null, attachments: null, modelInfo: modelId ? { id: modelId, providerId: 'theirs' } : null }) as unknown as MessageNode
const text = (text: string) => ({ type: 'text', text })
/**
 * A call carries its output unless told otherwise, as one that has finished; `others` comes last
 * and can replace any of these fields.
 */
const call = (toolCallId: string, toolName: string, others = {}) => ({ type: 'tool-call', toolCallId, toolName, input: {}, output: { sky: 'sunny' }, ...others })

/** Three replies as these models leave them. */
const conversation = [
  node('user', [text('How is the weather?')]),
  node('assistant', [
    { type: 'reasoning', text: 'I look.', providerOptions: { openai: { itemId: 'rs_1', reasoningEncryptedContent: 'gAAAA' } } },
    call('ws_0cc96ac817fdc57e006933370e7f2881', 'web_search', { providerExecuted: true }),
    { ...text('Sunny.'), providerOptions: { openai: { itemId: 'msg_1' } } },
  ], 'gpt-5.5'),
  node('user', [text('And tomorrow?')]),
  node('assistant', [
    call('srv1', 'server:GOOGLE_SEARCH_WEB', { providerOptions: { google: { thoughtSignature: 'seal', serverToolCallId: 'srv1', serverToolType: 'GOOGLE_SEARCH_WEB' } } }),
    text('Sunny, too.'),
  ], 'gemini-3.1-pro-preview'),
  node('user', [text('And in Rome?')]),
  node('assistant', [{ type: 'reasoning', text: 'I look.' }, call('functions.weather:0', 'weather'), text('Sunny.')], 'kimi-k2.6'),
  node('user', [text('Thank you')]),
]

// The last column is put behind the server's address to form the endpoint. The same expectations
// hold for each row.
it.each([
  ['openai', startOpenAIResponses, '/v1'],
  ['openaiCompatible', startOpenAICompatible, '/v1'],
  ['anthropic', startAnthropic, '/v1'],
  ['googleGenerative', startGemini, '/v1beta'],
  ['amazonBedrock', startBedrock, ''],
] as const)('a model of %s goes on after replies of others', async (vendorId, startServer, path) => {
  // Has to come first, because the provider is built with the server's address.
  server = await startServer()
  provider = (await buildLanguageModelProvider({
    id: 'ours',
    name: vendorId,
    providerId: vendorId,
    credentials: { apiKey: 'key', authMode: 'apiKey', region: 'us-east-1' },
    extras: { inferenceEndpoint: server.address + path },
    models: [{ id: 'm-ok', label: 'm-ok', purpose: { text: true, tools: true } }],
    logo: null,
    createdAt: '2026-01-01',
  })).unwrap()
  const modelInfo = { id: 'm-ok', providerId: 'ours' }
  // The branch goes in as nodes while `messages` starts empty: what is sent is built entirely by
  // the middlewares.
  const { messages } = await runRequestMiddlewares({
    lineageMessageNodes: conversation,
    extraContext: { streamingNode: { id: 'reply' }, splitLanguageModelInfoMetadata: { languageModel: null, modelInfo } } as ReplyContext,
    conversationLineage: [],
    messages: [],
    modelUsageSourceMetadata: { chatSplitId: 's', conversationId: 'c' },
    signal: new AbortController().signal,
    report() {},
  })
  const { start, streamingMessage } = useMessageStreaming()
  // With no retries, a history that the server refuses fails at once instead of being tried again.
  await start(messages, { modelInfo: { ...modelInfo, advancedModelParams: { maxRetries: 0 } } })
  // The server repeats the last prompt, which shows that the end of the conversation arrived as
  // the user's text.
  expect(streamingMessage.value).toMatchObject({ status: 'finishedStreaming', parts: [{ text: 'You said: Thank you' }] })
  // Just one POST: the history was taken at the first attempt.
  expect(server.requests.filter(({ method }) => method === 'POST')).toHaveLength(1)
})
