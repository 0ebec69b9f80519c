/*
 * Runs `buildCallParams` and `normalizeTokenUsage` through two tables whose rows hold an input and
 * the complete expected result. A row of the first table becomes a provider with one registered
 * model plus saved settings, and the parameters are compared as a whole, so a leftover option
 * fails the row just as a lost one does. Rows that mix saved options, thinking and tools pin the
 * order of the steps in `buildCallParams`. The second table hands raw usage records straight to
 * the function.
 */
import type { ModelInfo, ModelPurposes } from '#ui/data/schema/modelInfo.ts'
import { describe, expect, it } from 'vitest'
import { createTestModelProvider } from '#test/testModelProvider.ts'
import { normalizeTokenUsage } from '../reply/normalizeTokenUsage.ts'
import { buildCallParams } from './buildCallParams.ts'

/**
 * The constant in `buildCallParams.ts` is not exported, so the text stands here again; a change
 * there makes the two rows that expect it fail.
 */
const encrypted = 'reasoning.encrypted_content'

/**
 * `params` is the expected result, not an input. `info` is laid over a minimal model record, and
 * without `purpose` the model counts as one that does not think.
 */
interface Case { vendorId: string, purpose?: ModelPurposes, info?: Partial<ModelInfo>, hasTools?: boolean, useResponsesApi?: boolean, params: object }

describe('the parameters of a call', () => {
  // In the budget row, `thinkingBudget: 2000` leaves the top level and joins the saved
  // `includeThoughts: true` under `google.thinkingConfig`. In the row with a chosen "store",
  // `include: 'x'` is no list, so it counts as empty and ends as the encrypted entry alone, while
  // `store: true` survives the default of false.
  it.each<[string, Case]>([
    ['advanced parameters win and unusable values go', { vendorId: 'groq', info: { modelParams: { temperature: 1, topP: '' }, advancedModelParams: { temperature: '0.5', max_tokens: 9 } }, params: { temperature: 0.5, maxOutputTokens: 9 } }],
    ['flat options go under the vendor\'s key', { vendorId: 'groq', info: { providerOptions: { reasoningEffort: 'low' } }, params: { providerOptions: { groq: { reasoningEffort: 'low' } } } }],
    ['keyed options join what the thinking level says', {
      vendorId: 'openRouter',
      purpose: { thinking: true },
      info: { thinkingConfig: { thinkingEffort: 'light-thinking' }, providerOptions: { openrouter: { plugins: [] }, other: { a: 1 } } },
      params: { providerOptions: { openrouter: { reasoning: { effort: 'low' }, plugins: [] }, other: { a: 1 } } },
    }],
    ['a model that does not think gets no thinking level', { vendorId: 'openRouter', info: { thinkingConfig: { thinkingEffort: 'light-thinking' } }, params: {} }],
    ['a Gemini image model is asked for both', { vendorId: 'googleGenerative', purpose: { image: true, thinking: true }, params: { providerOptions: { google: { responseModalities: ['TEXT', 'IMAGE'] } } } }],
    ['a thinking budget replaces the thinking level', {
      vendorId: 'googleGenerative',
      purpose: { thinking: true },
      info: { modelParams: { thinkingBudget: 2000 }, providerOptions: { safetySettings: [], thinkingConfig: { includeThoughts: true } } },
      params: { providerOptions: { google: { safetySettings: [], thinkingConfig: { includeThoughts: true, thinkingBudget: 2000 } } } },
    }],
    ['an effort among the parameters is an option', { vendorId: 'openaiCompatible', info: { modelParams: { reasoningEffort: 'low' } }, params: { providerOptions: { openai: { reasoningEffort: 'low' } } } }],
    ['tool steps get their reasoning back', { vendorId: 'openai', purpose: { thinking: true }, hasTools: true, params: { providerOptions: { openai: { reasoningSummary: 'auto', store: false, include: [encrypted] } } } }],
    ['a model that never reasons is not asked for it', { vendorId: 'openai', info: { id: 'ft:gpt-4o-2024-08-06:acme::1' }, hasTools: true, params: { providerOptions: { openai: { store: false, include: [] } } } }],
    ['OpenAI keeps no chat without tools either', { vendorId: 'openai', info: { id: 'gpt-4.1' }, params: { providerOptions: { openai: { store: false } } } }],
    ['unless one wants it to', { vendorId: 'openai', info: { id: 'gpt-4.1', providerOptions: { store: true } }, params: { providerOptions: { openai: { store: true } } } }],
    ['Claude on Bedrock gets one sampler', { vendorId: 'amazonBedrock', info: { id: 'us.anthropic.claude-sonnet-4-5-20250929-v1:0', modelParams: { temperature: 0, topP: 0.9 } }, params: { temperature: 0 } }],
    ['other models there get both', { vendorId: 'amazonBedrock', info: { id: 'us.amazon.nova-pro-v1:0', modelParams: { temperature: 0, topP: 0.9 } }, params: { temperature: 0, topP: 0.9 } }],
    ['a chosen "store" stays', { vendorId: 'azure', useResponsesApi: true, hasTools: true, info: { providerOptions: { store: true, include: 'x' } }, params: { providerOptions: { openai: { store: true, include: [encrypted] } } } }],
    ['chat completions know no encrypted reasoning', { vendorId: 'azure', hasTools: true, params: {} }],
    ['samplers reach llama.cpp', { vendorId: 'llamacpp', info: { modelParams: { topK: 40, repeatPenalty: 1.1, temperature: 1 } }, params: { temperature: 1, providerOptions: { openai: { top_k: 40, repeat_penalty: 1.1 } } } }],
  ])('%s', async (_, { vendorId, purpose = {}, info, hasTools = false, useResponsesApi, params }) => {
    // The registered model is called `model`. A row whose `info` brings another `id` finds no
    // registry entry, so it can only test rules that go by the vendor and the id.
    const provider = createTestModelProvider({ vendorId, models: { model: purpose }, metadata: { useResponsesApi }, address: 'http://localhost' })
    // `toEqual` passes over keys whose value is undefined, so `{}` also matches a result with an
    // undefined `providerOptions`.
    expect(await buildCallParams({ modelInfo: { id: 'model', providerId: 'record', ...info }, provider, hasTools })).toEqual(params)
  })
})

describe('token usage', () => {
  // In the third row `promptTokens: 10` wins over `inputTokens: 99`, the NaN completion counts as
  // 0, and the NaN total becomes 10 + 0 = 10. Cache reads stay out of the total: 1 + 1 gives 2
  // beside 7 read tokens. A cache write of 0 is still reported.
  it.each([
    [undefined, undefined],
    [{ inputTokens: 10, outputTokens: 5 }, { promptTokens: 10, completionTokens: 5, totalTokens: 15 }],
    [{ promptTokens: 10, inputTokens: 99, completionTokens: Number.NaN, totalTokens: Number.NaN }, { promptTokens: 10, completionTokens: 0, totalTokens: 10 }],
    [{ inputTokens: 1, outputTokens: 1, inputTokenDetails: { cacheReadTokens: 7, cacheWriteTokens: 0 } }, { promptTokens: 1, completionTokens: 1, totalTokens: 2, cacheReadInputTokens: 7, cacheCreationInputTokens: 0 }],
    [{ outputTokens: 9, raw: { candidatesTokensDetails: [{ modality: 'TEXT', tokenCount: 2 }, { modality: 'IMAGE', tokenCount: 7 }] } }, { promptTokens: 0, completionTokens: 9, totalTokens: 9, pictureTokens: 7 }],
    [{ inputTokens: 9, raw: { cache_creation: { ephemeral_5m_input_tokens: 1, ephemeral_1h_input_tokens: 5 } } }, { promptTokens: 9, completionTokens: 0, totalTokens: 9, keptForHourTokens: 5 }],
  ])('reads %o', (usage, normalized) => {
    expect(normalizeTokenUsage(usage)).toEqual(normalized)
  })
})
