/*
 * Runs the whole way once with the real registry store and a test database: a provider is added, a
 * message is streamed from a local server, and the usage row is read back. The steps depend on
 * each other, because the id that the registry gives out is needed for the request and is expected
 * again in the row.
 */
import type { StreamingMessageUpdate } from './reply/streamingMessageUpdate.ts'
import { createPinia, setActivePinia } from 'pinia'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { openTestWorkspaceDb } from '#test/testWorkspaceDb.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { useLanguageModelsRegistryStore } from '../registry/languageModelsRegistryStore.ts'
import { useMessageStreaming } from './useMessageStreaming.ts'

let server: Awaited<ReturnType<typeof startOpenAICompatible>>
beforeAll(async () => {
  server = await startOpenAICompatible()
})
afterAll(() => server.stop())

it('goes from a saved provider to a streamed answer and a row of what it used', async () => {
  const db = await openTestWorkspaceDb()
  setActivePinia(createPinia())
  const registry = useLanguageModelsRegistryStore()
  const [provider] = (await registry.addNewLanguageModelsProvider({
    name: 'Mine',
    providerId: 'openaiCompatible',
    credentials: { apiKey: 'key' },
    extras: { inferenceEndpoint: `${server.address}/v1` },
    models: [{ id: 'm-ok', label: 'OK', purpose: { text: true } }],
  })).unwrap()
  const providerId = provider!.id
  // The provider is polled for, since it may become findable later than the adding resolves, and
  // the request below looks it up by this id.
  await vi.waitFor(() => expect(registry.findLanguageModelProvider({ providerId })).toBeDefined())

  let last: StreamingMessageUpdate | undefined
  await useMessageStreaming().start([{ role: 'user', content: 'Hello' }], {
    modelInfo: { id: 'm-ok', providerId },
    modelUsageSourceMetadata: { conversationId: 'c', chatSplitId: 's' },
    onGenerate: update => last = update,
  })
  expect(last).toMatchObject({ status: 'finishedStreaming', parts: [{ text: 'You said: Hello' }] })
  // Polling allows for a row that is written after start has resolved.
  await vi.waitFor(async () => expect(await db.query.schemaInsightsLanguageModelUsage.findMany()).toMatchObject([{ providerId, modelId: 'm-ok', providerType: 'openaiCompatible', promptTokens: 11, conversationId: 'c', chatSplitId: 's' }]))
})
