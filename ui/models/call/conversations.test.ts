/*
 * Holds whole conversations with a local server for each vendor's protocol, through the real
 * provider and useMessageStreaming. Each suite builds its provider against its own server and
 * stores it in `provider`, from where the mocked registry serves it; the mocked usage store
 * collects bookings in `saved`. The tests gather the updates of a run, mostly through `talk`, and
 * compare the last one, the bookings or the requests that reached the server. This state outlives
 * a single test, so the tests must run one after another.
 */
import type { AssistantContent, ModelMessage } from 'ai'
import type { StandIn } from '#test/world/standIn.ts'
import type { LanguageModelProvider } from '../providers/languageModelProvider.ts'
import type { StreamingMessageUpdate } from './reply/streamingMessageUpdate.ts'
import { tool } from 'ai'
import { createPinia, setActivePinia } from 'pinia'
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import { z } from 'zod'
import { startAnthropic } from '#test/world/anthropic.ts'
import { startBedrock } from '#test/world/bedrock.ts'
import { startGemini } from '#test/world/gemini.ts'
import { startLmStudio } from '#test/world/lmStudio.ts'
import { startOllama } from '#test/world/ollama.ts'
import { startOpenAICompatible } from '#test/world/openaiCompatible.ts'
import { startOpenAIResponses } from '#test/world/openaiResponses.ts'
import { startOpenRouter } from '#test/world/openRouter.ts'
import { finishOpenWork } from '#ui/core/page/onBeforeQuit.ts'
import { buildLanguageModelProvider } from '../providers/buildLanguageModelProvider.ts'
import { useMessageStreaming } from './useMessageStreaming.ts'

let provider: LanguageModelProvider
const saved: Record<string, unknown>[] = []
// Vitest lifts this call above the imports, so `provider` may only be read inside the inner
// functions, which run once beforeAll has set it.
vi.mock('../registry/languageModelsRegistryStore.ts', () => ({
  useLanguageModelsRegistryStore: () => ({
    untilProviderMoved: async () => {},
    // The parameters passed to the returned function are ignored: the model depends on its id and
    // the current provider alone.
    findCoreLanguageModel: ({ id }: { id: string }) => () => ({ coreLanguageModel: provider.metadata.coreLanguageModel(id), languageModelProvider: provider }),
  }),
}))
vi.mock('../usage/insightsLanguageModelUsageStore.ts', () => ({
  useInsightsLanguageModelUsageStore: () => ({ saveInsightsLanguageModelUsage: (record: Record<string, unknown>) => saved.push(record) }),
}))

/** Vendor, its stand-in and the path of its endpoint there. */
const protocols = [
  ['openaiCompatible', startOpenAICompatible, '/v1'],
  ['openai', startOpenAIResponses, '/v1'],
  ['anthropic', startAnthropic, '/v1'],
  ['googleGenerative', startGemini, '/v1beta'],
  ['amazonBedrock', startBedrock, ''],
  ['ollamaRemote', startOllama, ''],
  ['lmStudio', startLmStudio, '/api/v1'],
  ['openRouter', startOpenRouter, '/api/v1'],
] as const

/**
 * The answer repeats the query, so a test sees that the model's arguments have reached the tool.
 */
const tools = { look_up: tool({ description: 'Looks things up', inputSchema: z.object({ query: z.string() }), execute: async ({ query }) => `It is sunny (${query})` }) }

describe.each(protocols)('a conversation with %s', (vendorId, startServer, path) => {
  let server: StandIn

  beforeAll(async () => {
    setActivePinia(createPinia())
    server = await startServer()
    // The id selects the behaviour that a test expects, and the purposes differ with it: only
    // m-reason is marked as thinking and only m-tool as taking tools.
    const models = ['m-ok', 'm-reason', 'm-tool', 'm-error', 'm-slow', 'm-open'].map(id => ({ id, label: id, purpose: { text: true, thinking: id === 'm-reason', tools: id === 'm-tool' } }))
    provider = (await buildLanguageModelProvider({
      id: 'record',
      name: vendorId,
      providerId: vendorId,
      credentials: { apiKey: 'key', authMode: 'apiKey', region: 'us-east-1' },
      extras: { inferenceEndpoint: server.address + path },
      models,
      logo: null,
      createdAt: '2026-01-01',
    })).unwrap()
  })
  afterAll(() => server.stop())

  // Runs one conversation to its end and returns all its updates. With `stopAfter`, 'abort' and
  // 'stop' act on the first piece of text, 'step' on the first finished step.
  async function talk(modelId: string, options: { stopAfter?: 'abort' | 'stop' | 'step', onStep?: () => unknown, prompt?: string } = {}) {
    const updates: StreamingMessageUpdate[] = []
    // Two signals, since they end a run differently: an abort leaves the last update at
    // 'streaming', a stop still brings a final report.
    const [canceller, stopper] = [new AbortController(), new AbortController()]
    const { start, isStreamingMessage } = useMessageStreaming()
    const messages: ModelMessage[] = [{ role: 'system', content: 'Be brief' }, { role: 'user', content: options.prompt ?? 'Hello' }]
    await start(messages, {
      modelInfo: { id: modelId, providerId: 'record', modelParams: { min_p: 0.1 }, advancedModelParams: { logit_bias: { ü: 1 } } },
      abortSignal: canceller.signal,
      stopSignal: stopper.signal,
      extras: { toolsContext: { tools: modelId === 'm-tool' ? tools : {} } },
      onGenerate(update) {
        updates.push(update)
        if (update.status === 'finishedStep')
          options.onStep?.()
        // Without `stopAfter` neither branch fires. 'step' uses the stopper as well, and further
        // pieces may abort again, which changes nothing.
        if (options.stopAfter === 'step' ? update.status === 'finishedStep' : update.partDelta && options.stopAfter)
          (options.stopAfter === 'abort' ? canceller : stopper).abort()
      },
    })
    expect(isStreamingMessage.value).toBe(false)
    return { updates, last: updates.at(-1)! }
  }
  // Reduces parts to pairs that are easy to compare: a tool call to its name and output, others to
  // their type and trimmed text, or false where they have no text.
  const partsOf = ({ parts }: StreamingMessageUpdate) => parts.map(part => part.type === 'tool-call' ? [part.toolName, part.output] : [part.type, 'text' in part && part.text.trim()])

  it('streams an answer and books what it cost', async () => {
    // The array is shared by all suites, so it is emptied in place before bookings are counted.
    saved.length = 0
    const { updates, last } = await talk('m-ok')
    // The joined pieces must equal the whole text, so a piece that is lost or sent twice fails
    // here.
    expect(updates.filter(({ partDelta }) => partDelta).map(({ partDelta }) => partDelta).join('')).toBe('You said: Hello')
    expect([last.status, ...partsOf(last)]).toEqual(['finishedStreaming', ['text', 'You said: Hello']])
    expect(last.usage).toMatchObject({ promptTokens: 11 })
    // Matching against a list also checks its length: one request, one booking.
    expect(saved).toMatchObject([{ providerId: 'record', modelId: 'm-ok', providerType: vendorId, promptTokens: 11 }])
  })

  it('tells the reasoning from the answer', async () => {
    const { last } = await talk('m-reason')
    expect(partsOf(last)).toEqual([['reasoning', 'First I look at the question.'], ['text', 'Here is the answer.']])
  })

  it('goes on after reasoning when the system prompt has changed', async () => {
    const { last } = await talk('m-reason')
    const reply = last.parts as Exclude<AssistantContent, string>
    const { start, streamingMessage } = useMessageStreaming()
    // The parts of the first reply go back unchanged as history, under 'Be kind' instead of 'Be
    // brief'.
    await start([{ role: 'system', content: 'Be kind' }, { role: 'user', content: 'Hello' }, { role: 'assistant', content: reply }, { role: 'user', content: 'And now?' }], { modelInfo: { id: 'm-reason', providerId: 'record' } })
    expect(streamingMessage.value).toMatchObject({ status: 'finishedStreaming' })
  })

  it.runIf(['openaiCompatible', 'ollamaRemote'].includes(vendorId))('takes for reasoning what only ends with a think tag', async () => {
    // The server echoes the prompt, so its reply holds a closing tag without an opening one: 'You
    // said: Hm' before it becomes reasoning, 'Hello' after it the answer.
    const { last } = await talk('m-ok', { prompt: 'Hm\n</think> Hello' })
    expect(partsOf(last)).toEqual([['reasoning', 'You said: Hm'], ['text', 'Hello']])
  })

  it('hands on parameters that only the vendor knows', async () => {
    await talk('m-ok')
    const { body, headers } = server.requests.at(-1)!
    // The pattern needs both parameters in the body, `min_p` first, and the key ü unharmed.
    expect(JSON.stringify(body)).toMatch(/"min_p":0\.1.*"logit_bias":\{"ü":1\}/)
    expect(JSON.stringify(headers)).not.toContain('logit')
  })

  it('ends with the last word, also where the connection stays open', async () => {
    const { last } = await talk('m-open')
    expect([last.status, ...partsOf(last)]).toEqual(['finishedStreaming', ['text', 'You said: Hello']])
    // The server notices the closed connection a little later than the client, hence the wait.
    await vi.waitFor(() => expect(server.requests.at(-1)!.wasCutOff).toBe(true))
  })

  it('calls a tool and goes on with its result', async () => {
    const { updates, last } = await talk('m-tool')
    expect(partsOf(last)).toEqual([['text', 'Let me look.'], ['look_up', 'It is sunny (weather)'], ['text', 'The tool has answered.']])
    // Two requests are made, but only the first ends as 'finishedStep'; the second ends the run.
    expect(updates.filter(({ status }) => status === 'finishedStep')).toHaveLength(1)
  })

  it('hears what a tool has said also when none can be called any more', async () => {
    const call = { toolCallId: 'a', toolName: 'look_up' }
    // The count so far is the index of the next request, the first that this conversation sends.
    const asked = server.requests.length
    await useMessageStreaming().start([
      { role: 'user', content: 'How is it?' },
      { role: 'assistant', content: [{ type: 'tool-call', ...call, input: {} }] },
      { role: 'tool', content: [{ type: 'tool-result', ...call, output: { type: 'text', value: 'Hailstones' } }] },
      { role: 'assistant', content: 'Not good.' },
      { role: 'user', content: 'Why?' },
    ], { modelInfo: { id: 'm-tool', providerId: 'record' } })
    expect(JSON.stringify(server.requests[asked]!.body)).toContain('Hailstones')
  })

  it('books the steps that were done before the user stopped', async () => {
    saved.length = 0
    // The stop comes between the two steps, so one booking is expected where a full run has two.
    await talk('m-tool', { stopAfter: 'step' })
    expect(saved).toMatchObject([{ promptTokens: 11 }])
  })

  it('books each step once, also when a backup or the end of the page comes between', async () => {
    saved.length = 0
    // finishOpenWork runs after the first step, while the second is still to come. Two bookings
    // mean that it neither repeats the first nor swallows the second.
    await talk('m-tool', { onStep: finishOpenWork })
    expect(saved).toMatchObject([{ promptTokens: 11 }, { promptTokens: 11 }])
  })

  it('reports an error in the middle of the answer and keeps what came before', async () => {
    const { updates, last } = await talk('m-error')
    expect(last).toMatchObject({ status: 'error', finishReason: 'error', error: { message: expect.stringContaining('The model has run out of memory') } })
    expect(partsOf(last)).toEqual([['text', 'This will not']])
    // Covers 'finishedStep' as well as 'finishedStreaming': a failed answer must not look complete
    // at any time.
    expect(updates.filter(({ status }) => status.startsWith('finished'))).toEqual([])
  })

  it.each([['abort', 'streaming', undefined], ['stop', 'finishedStreaming', 'aborted']] as const)('lets go of the server after %s', async (stopAfter, status, finishReason) => {
    const { last } = await talk('m-slow', { stopAfter })
    expect(last).toMatchObject({ status, parts: [{ text: expect.stringMatching(/^One/) }] })
    expect(last.finishReason).toBe(finishReason)
    await vi.waitFor(() => expect(server.requests.at(-1)!.wasCutOff).toBe(true))
  })
})
