/*
 * Checks how a chosen thinking level, and the reasoning and tool calls that come back, are put
 * into the form that vendors take. A table drives applyThinkingConfig with a provider, a model and
 * a level and compares the provider options that result. Shorter tests cover the efforts a model
 * takes, the question put to Anthropic, the signatures of reasoning and repeated tool call ids.
 * Only the question to Anthropic needs a server, which its test starts and afterEach stops; the
 * other tests work on literals and share nothing that changes.
 */
import type { MessagePart } from '#ui/data/schema/messageParts.ts'
import type { ThinkingEffort } from '#ui/data/schema/modelInfo.ts'
import { afterEach, describe, expect, it } from 'vitest'
import { startAnthropic } from '#test/world/anthropic.ts'
import { fetchAnthropicAdaptiveThinkingSupport } from './anthropicAdaptiveThinking.ts'
import { applyThinkingConfig } from './applyThinkingConfig.ts'
import { attachReasoningProviderOptions } from './reasoningReplayData.ts'
import { repairToolCallIds } from './repairToolCallIds.ts'
import { resolveSupportedReasoningEfforts } from './supportedReasoningEfforts.ts'

/**
 * The openai rows expect these options whatever the level. An effort is added only where one is
 * sent: deep-thinking on gpt-5 adds 'high', while very-deep-thinking on gpt-5-2025-08-07 leaves
 * just these.
 */
const always = { reasoningSummary: 'auto', store: false, include: ['reasoning.encrypted_content'] }

/**
 * What a row passes beyond provider, model and level. It can change the outcome for the same
 * three: max-thinking on an unknown model gives no options at all, but with 'max' among the
 * supported efforts it sends reasoningEffort 'max'.
 */
interface Extra { supported?: string[], isAdaptive?: boolean, display?: 'summarized' }

describe('a thinking level in the words of the vendor', () => {
  // Columns are provider, model, level, expected options and extras; undefined as the fourth means
  // that no provider options are set. Neighbouring rows often differ in one detail that decides
  // the result, so keep them together: claude-sonnet-5-20260212 ends in a date and has its
  // thinking disabled, while claude-sonnet-5-6 gets effort 'low' for the same level. Likewise
  // deep-thinking gives gemini-2.5-pro a budget of 32768 and gemini-2.5-flash one of 24576.
  it.each<[string, string, ThinkingEffort, object | undefined, Extra?]>([
    ['openaiCompatible', 'unknown', 'max-thinking', undefined],
    ['openaiCompatible', 'unknown', 'max-thinking', { openai: { reasoningEffort: 'max' } }, { supported: ['max'] }],
    ['openaiCompatible', 'unknown', 'very-deep-thinking', { openai: { reasoningEffort: 'xhigh' } }],
    ['openai', 'gpt-5-2025-08-07', 'very-deep-thinking', { openai: always }],
    ['openai', 'gpt-5', 'deep-thinking', { openai: { ...always, reasoningEffort: 'high' } }],
    ['lmStudio', 'gpt-oss-20b', 'light-thinking', undefined],
    ['lmStudio', 'qwen', 'no-thinking', { openai: { reasoningEffort: 'none' } }, { supported: ['none'] }],
    ['llamacpp', 'qwen', 'no-thinking', { openai: { chat_template_kwargs: { enable_thinking: false } } }],
    ['ollamaRemote', 'qwen', 'no-thinking', { ollama: { think: false } }],
    ['googleGenerative', 'gemini-2.5-pro', 'deep-thinking', { google: { thinkingConfig: { includeThoughts: true, thinkingBudget: 32768 } } }],
    ['googleGenerative', 'gemini-2.5-flash', 'deep-thinking', { google: { thinkingConfig: { includeThoughts: true, thinkingBudget: 24576 } } }],
    ['googleGenerative', 'gemini-2.5-pro', 'no-thinking', { google: { thinkingConfig: { includeThoughts: true } } }],
    ['googleGenerative', 'gemini-2.5-flash', 'no-thinking', { google: { thinkingConfig: { thinkingLevel: 'low' } } }],
    ['googleGenerative', 'gemini-2.5-flash-lite', 'no-thinking', { google: { thinkingConfig: { thinkingBudget: 0 } } }],
    ['googleGenerative', 'models/gemini-3-pro-preview', 'moderate-thinking', { google: { thinkingConfig: { includeThoughts: true } } }],
    ['googleGenerative', 'models/gemini-3.1-pro', 'moderate-thinking', { google: { thinkingConfig: { includeThoughts: true, thinkingLevel: 'medium' } } }],
    ['googleGenerative', 'gemini-3.5-flash', 'no-thinking', { google: { thinkingConfig: { thinkingLevel: 'minimal' } } }],
    ['anthropic', 'claude', 'deep-thinking', { anthropic: { thinking: { type: 'enabled', budgetTokens: 32000 } } }],
    ['anthropic', 'claude', 'deep-thinking', { anthropic: { thinking: { type: 'adaptive' }, effort: 'high' } }, { isAdaptive: true }],
    ['anthropic', 'claude', 'default-thinking', { anthropic: { thinking: { type: 'adaptive', display: 'summarized' } } }, { isAdaptive: true, display: 'summarized' }],
    ['anthropic', 'claude-sonnet-5-20260212', 'no-thinking', { anthropic: { thinking: { type: 'disabled' } } }],
    ['anthropic', 'claude-sonnet-5-6', 'no-thinking', { anthropic: { effort: 'low' } }],
    ['anthropic', 'claude-fable-5-1', 'no-thinking', { anthropic: { effort: 'low' } }],
    ['anthropic', 'claude-opus-5', 'no-thinking', { anthropic: { thinking: { type: 'disabled' } } }],
    ['anthropic', 'claude', 'default-thinking', undefined, { display: 'summarized' }],
    ['amazonBedrock', 'us.anthropic.claude-3-7-sonnet', 'moderate-thinking', { bedrock: { reasoningConfig: { type: 'enabled', budgetTokens: 32000 } } }],
    ['amazonBedrock', 'amazon.nova', 'moderate-thinking', undefined],
    ['openRouter', 'any', 'exclude-thinking', { openrouter: { reasoning: { exclude: true } } }],
    ['openRouter', 'any', 'no-thinking', { openrouter: { reasoning: { enabled: false } } }, { supported: ['none', 'high'] }],
    ['openRouter', 'google/gemini-3.7-flash', 'no-thinking', { openrouter: { reasoning: { effort: 'low' } } }],
    ['deepseek', 'any', 'very-deep-thinking', { deepseek: { thinking: { type: 'enabled' }, reasoningEffort: 'max' } }],
    ['deepseek', 'any', 'very-deep-thinking', undefined, { supported: ['low', 'high'] }],
    ['groq', 'qwen/qwen3-32b', 'dynamic-thinking', { groq: { reasoningEffort: 'default' } }],
    ['groq', 'openai/gpt-oss-20b', 'no-thinking', undefined],
    ['xai', 'grok-4', 'deep-thinking', undefined],
    ['xai', 'grok-4.7', 'deep-thinking', { xai: { reasoningEffort: 'high' } }],
    ['openai', 'gpt-6.1-sol', 'no-thinking', { openai: always }],
  ])('%s %s %s', (descriptiveProviderId, modelId, thinkingEffort, providerOptions, { supported, isAdaptive, display } = {}) => {
    // Each row starts from its own empty params, so options from one row cannot reach the next.
    // Rows without extras fall back to {}, which leaves the three optional settings undefined.
    const params = applyThinkingConfig({ descriptiveProviderId, modelId, thinkingConfig: { thinkingEffort, thinkingDisplay: display }, params: {}, supportedReasoningEfforts: supported, supportsAdaptiveThinking: isAdaptive })
    // toEqual takes a key holding undefined as equal to a missing one, so a row shows which values
    // are sent, not whether an unused key is present.
    expect(params.providerOptions).toEqual(providerOptions)
  })
})

it('knows the efforts of a model by what its provider says, else by its name', () => {
  // The result follows the order of REASONING_EFFORTS, not that of the provider: ' High ' and
  // 'LOW' are trimmed and lowercased, then come out as low, high. 'turbo' is no known effort and
  // drops out.
  expect(resolveSupportedReasoningEfforts('any', [' High ', 'LOW', 'turbo'])).toEqual(['low', 'high'])
  // Only the part after the last slash is looked up, so a vendor before the name does not matter.
  expect(resolveSupportedReasoningEfforts('openai/gpt-5.1-codex-max')).toContain('xhigh')
  // 'gpt-5' is a known beginning, but '-imaginary' is neither a number, 'latest' nor 'preview', so
  // the name may belong to another model and nothing is claimed about it.
  expect(resolveSupportedReasoningEfforts('gpt-5-imaginary')).toBeUndefined()
})

describe('the question whether a model thinks adaptively', () => {
  let server: Awaited<ReturnType<typeof startAnthropic>>
  afterEach(() => server.stop())

  it('is asked once for calls that begin together, and a failure is no answer', async () => {
    server = await startAnthropic()
    // Model and path are the only things that vary between calls; the key and the server stay the
    // same, so the first two questions can share one request.
    const ask = (modelId: string, path = '/v1') => fetchAnthropicAdaptiveThinkingSupport({ modelId, credentials: { apiKey: ' key ' }, extras: { inferenceEndpoint: server.address + path } })
    expect(await Promise.all([ask('m-reason'), ask('m-ok')])).toEqual([true, undefined])
    // Counted before the next question, which may send a request of its own to the same server.
    expect(server.requests).toHaveLength(1)
    // The same model was answered with true a moment ago. Another endpoint does not inherit that
    // answer, and its failure gives undefined rather than false.
    expect(await ask('m-reason', '/nowhere')).toBeUndefined()
  })
})

it('gives each reasoning the signature of its own text', () => {
  const parts: MessagePart[] = [{ type: 'reasoning', text: 'One\n two' }, { type: 'text', text: 'x' }, { type: 'reasoning', text: 'Three' }]
  const signed = (signature: string) => ({ anthropic: { signature } })
  // The outputs come in another order than the parts, so position cannot decide. 'One two' has to
  // match 'One\n two' despite the line break, and the earlier 'One two ' without metadata must not
  // keep the signature '12' from its part.
  attachReasoningProviderOptions({ parts, reasoningOutputs: [{ text: 'Three', providerMetadata: signed('3') }, { text: 'One two ' }, { text: 'One two', providerMetadata: signed('12') }] })
  expect(parts).toMatchObject([{ providerOptions: signed('12') }, {}, { providerOptions: signed('3') }])
})

it('tells tool calls with the same id apart and keeps each result with its call', () => {
  // n marks which call a result belongs to, so the pairs can still be told once the ids have
  // changed.
  const call = (toolCallId: string, n: number) => ({ toolCallId, n })
  const repaired = repairToolCallIds({ toolCalls: [call('a', 1), call('b', 2), call('a', 3)], toolResults: [call('a', 1), call('a', 3), call('b', 2)], messageParts: [] })
  expect(repaired.isRepaired).toBe(true)
  expect(new Set(repaired.toolCalls.map(({ toolCallId }) => toolCallId)).size).toBe(3)
  // Results came as 1, 3, 2. Sorted by n they must equal the calls, ids included, so the second
  // result for 'a' has followed the second call 'a' to its new id.
  expect(repaired.toolResults.toSorted((one, other) => one.n - other.n)).toEqual(repaired.toolCalls)
  // An id that occurs once stays as it was.
  expect(repaired.toolCalls[1]).toEqual(call('b', 2))
})
