import type { ModelMessage } from 'ai'
import type { StandIn } from '#test/world/standIn.ts'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import type { MessageStreamingOptions } from './useMessageStreaming.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startAnthropic } from '#test/world/anthropic.ts'
import { startGemini } from '#test/world/gemini.ts'
import { startOllama } from '#test/world/ollama.ts'
import { startOpenRouter } from '#test/world/openRouter.ts'
import { fetchOpenRouterModels } from '../discovery/openRouterModels.ts'
import { buildLanguageModelProvider } from '../providers/buildLanguageModelProvider.ts'
import { useMessageStreaming } from './useMessageStreaming.ts'

let provider: LanguageModelProvider
vi.mock('../registry/languageModelsRegistryStore.ts', () => ({
  useLanguageModelsRegistryStore: () => ({
    findCoreLanguageModel: ({ id }: { id: string }) => (settings: Record<string, unknown>) => ({ coreLanguageModel: provider.metadata.coreLanguageModel(id, settings), languageModelProvider: provider }),
  }),
}))
vi.mock('../usage/insightsLanguageModelUsageStore.ts', () => ({ useInsightsLanguageModelUsageStore: () => ({ saveInsightsLanguageModelUsage: () => {} }) }))

const servers = {
  anthropic: [startAnthropic, '/v1'],
  googleGenerative: [startGemini, '/v1beta'],
  openRouter: [startOpenRouter, '/api/v1'],
  ollamaRemote: [startOllama, ''],
} as const

let server: StandIn
beforeEach(() => setActivePinia(createPinia()))
afterEach(() => server.stop())

async function connect(vendorId: keyof typeof servers, modelId: string): Promise<void> {
  const [startServer, path] = servers[vendorId]
  server = await startServer()
  const inferenceEndpoint = server.address + path
  const listed = vendorId === 'openRouter' ? await fetchOpenRouterModels({ endpoint: inferenceEndpoint }) : []
  const entry = listed.find(({ id }) => id === modelId) ?? { id: modelId, label: modelId }
  provider = (await buildLanguageModelProvider({
    id: 'record',
    name: vendorId,
    providerId: vendorId,
    credentials: { apiKey: 'key' },
    extras: { inferenceEndpoint },
    models: vendorId === 'ollamaRemote' ? null : [{ ...entry, purpose: { text: true, thinking: true } }],
    logo: null,
    createdAt: '2026-01-01',
  })).unwrap()
}

/** What comes of a call: the text, or why there is none. */
async function ask(modelId: string, messages: ModelMessage[], { modelInfo, ...options }: Partial<MessageStreamingOptions> = {}): Promise<string> {
  const { start, streamingMessage } = useMessageStreaming()
  await start(messages, { modelInfo: { id: modelId, providerId: 'record', ...modelInfo, advancedModelParams: { maxRetries: 0 } }, ...options })
  const { error, parts } = streamingMessage.value!
  return error?.message ?? parts.flatMap(part => part.type === 'text' ? part.text : []).join('')
}

it.each([
  ['anthropic', 'claude-opus-5-6'],
  ['anthropic', 'claude-sonnet-5-6'],
  ['googleGenerative', 'gemini-2.5-flash'],
  ['googleGenerative', 'gemini-2.5-flash-lite'],
  ['googleGenerative', 'gemini-flash-lite-latest'],
  ['openRouter', 'm-reason'],
] as const)('%s\'s %s answers also when it is not to think', async (vendorId, modelId) => {
  await connect(vendorId, modelId)
  expect(await ask(modelId, [{ role: 'user', content: 'Hello' }], { modelInfo: { id: modelId, providerId: 'record', thinkingConfig: { thinkingEffort: 'no-thinking' } } })).toMatch(/^(?:You said: Hello|Here is the answer\.)$/)
})

const half: ModelMessage[] = [{ role: 'user', content: 'Count' }, { role: 'assistant', content: 'One, two' }]

it.each(['anthropic', 'googleGenerative'] as const)('%s is asked to go on with half a reply', async (vendorId) => {
  await connect(vendorId, 'm-ok')
  expect(await ask('m-ok', half, { doContinue: true })).toMatch(/^You said: Go on/)
})

it('an engine goes on with the text itself', async () => {
  await connect('ollamaRemote', 'm-ok')
  expect(await ask('m-ok', half, { doContinue: true })).toBe('You said: Count')
})

it('a model of Ollama reads the whole of a long prompt, or as much as it can, if one allows that', async () => {
  await connect('ollamaRemote', 'm-ok')
  const long = (length: number): ModelMessage[] => [{ role: 'user', content: `Begin${'x'.repeat(length)}` }]
  expect((await ask('m-ok', long(50_000))).slice(0, 15)).toBe('You said: Begin')
  expect(await ask('m-ok', long(200_000))).toContain('content truncated')
  const modelInfo = { id: 'm-ok', providerId: 'record', modelParams: { truncationStrategy: 'none' } }
  expect(await ask('m-ok', long(200_000), { modelInfo })).toContain('Context Window Size')
  const sizes = () => server.requests.flatMap(({ body }) => body?.options ? [body.options.num_ctx] : [])
  await ask('m-ok', [{ role: 'user', content: 'Short' }])
  // Another size would load the model anew.
  expect(new Set(sizes().slice(1))).toEqual(new Set([32_768]))
})
