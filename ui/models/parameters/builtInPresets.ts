/*
 * Keeps a fixed table of ready-made call settings and turns it into rows of the same shape as the
 * presets that a workspace stores. Two small helpers build the values that recur in the table, one
 * for native tools and one for the web plugin. The builder puts a shared prefix before each suffix
 * to make the ids, and the predicate tells ready-made rows from others by that same prefix, so the
 * two must go on using one constant.
 */
import type { ModelCallSettings } from '#ui/data/schema/modelInfo.ts'
import type { LanguageModelParamsPresetRow } from '#ui/data/schema/schema.ts'

/**
 * What is passed as others lands beside nativeTools in modelParams, not inside it: the xAI entry
 * gives { nativeTools: { webSearch: true }, useXaiResponsesApi: true }. It is spread last, so a
 * key named nativeTools in it would replace the tools.
 */
function nativeTools(tools: Record<string, unknown>, others: Record<string, unknown> = {}): ModelCallSettings {
  return {
    modelParams: { nativeTools: tools, ...others },
  }
}
/**
 * The plugin id and the limit of ten results are shared, so a change here reaches every entry that
 * differs only by its engine.
 */
const webPlugin = (engine: string): ModelCallSettings => ({ providerOptions: { plugins: [{ id: 'web', engine, max_results: 10 }] } })

/** Settings that bring out a feature of a vendor, by the end of their ids. */
const presets: [suffix: string, name: string, value: ModelCallSettings][] = [
  ['GoogleGeminiMultimodalImageGeneration', 'Gemini Multimodal Image Generation', { providerOptions: { responseModalities: ['TEXT', 'IMAGE'] } }],
  ['Claude37Thinking', 'Claude 3.7 Thinking', {
    modelParams: { maxOutputTokens: 8000, temperature: 1 },
    advancedModelParams: { thinking: { type: 'enabled', budget_tokens: 16000 } },
  }],
  ['OpenAIO1', 'OpenAI o1', { modelParams: { maxOutputTokens: 30000 } }],
  ['OpenAIO4WithReasoningEffort', 'OpenAI Low Reasoning Effort', { providerOptions: { reasoningEffort: 'low' } }],
  ['GoogleGeminiWithSearchGrounding', 'Gemini with Search Grounding', { modelParams: { maxOutputTokens: 8000, temperature: 1, useSearchGrounding: true } }],
  ['GoogleGeminiWithUrlContext', 'Gemini with URL Context', nativeTools({ urlContext: true })],
  ['GoogleGeminiWithSearchAndUrlContext', 'Gemini with Search and URL Context', nativeTools({ googleSearch: true, urlContext: true })],
  ['OpenAIWithNativeWebSearch', 'OpenAI with Web Search', nativeTools({ webSearch: { searchContextSize: 'medium' } })],
  ['OpenAIWithCodeInterpreter', 'OpenAI with Code Interpreter', nativeTools({ codeInterpreter: true })],
  ['AnthropicWithNativeWebSearch', 'Claude with Web Search', nativeTools({ webSearch: { maxUses: 5 } })],
  ['AnthropicWithNativeWebFetch', 'Claude with Web Fetch', nativeTools({ webFetch: { citations: { enabled: true }, maxContentTokens: 12000, maxUses: 5 } })],
  ['AnthropicWithCodeExecution', 'Claude with Code Execution', nativeTools({ codeExecution: true })],
  ['XAIResponsesWithWebSearch', 'xAI Responses with Web Search', nativeTools({ webSearch: true }, { useXaiResponsesApi: true })],
  ['GroqWithBrowserSearch', 'Groq with Browser Search', {
    ...nativeTools({ browserSearch: true }, { toolChoice: 'required' }),
    providerOptions: { reasoningEffort: 'low' },
  }],
  ['GoogleGemini2.5WithThinkingBudget', 'Gemini 2.5 with Thinking Budget', { modelParams: { thinkingBudget: 2000 } }],
  ['GPT4oSearchPreview', 'GPT-4o Search Preview', { modelParams: { maxOutputTokens: 8000 } }],
  ['Ollama8K', 'Ollama 8K', { modelParams: { maxOutputTokens: 8192, temperature: 0.8, topP: 0.9, topK: 40 } }],
  ['Ollama4K', 'Ollama 4K', { modelParams: { maxOutputTokens: 4096, temperature: 0.8, topP: 0.9, topK: 40 } }],
  ['LocalKnowledgeStack20K', 'Knowledge Stack 20K for Local Models', { modelParams: { numCtx: 20000 } }],
  ['OpenAIGpt5', 'GPT 5', { modelParams: { maxOutputTokens: 30000, temperature: 1 } }],
  ['OpenAIGpt5MinimalReasoning', 'GPT 5 Minimal Reasoning', {
    modelParams: { maxOutputTokens: 30000, temperature: 1 },
    providerOptions: { reasoningEffort: 'low' },
  }],
  ['OR_FAST_ZDR', 'Open Router Fast ZDR', {
    providerOptions: { provider: { zdr: true, sort: 'throughput', quantizations: ['fp32', 'fp16', 'bf16', 'int8', 'fp8', 'unknown'] } },
  }],
  ['OR_EXA', 'Open Router with Exa Search', webPlugin('exa')],
  ['OR_NATIVE_WEB_SEARCH', 'Open Router with Native Web Search', webPlugin('native')],
]

/**
 * Joined to a suffix it gives ids such as VORN_DEFAULT_Ollama8K; suffixes must therefore stay
 * unique within the table.
 */
const ID_PREFIX = 'VORN_DEFAULT_'

export const isBuiltInPreset = ({ id }: Pick<LanguageModelParamsPresetRow, 'id'>): boolean => id.startsWith(ID_PREFIX)

export function buildBuiltInPresets(): LanguageModelParamsPresetRow[] {
  // Taken once before the mapping, so that all rows of one call carry the same time, as text in
  // milliseconds.
  const createdAt = String(Date.now())
  // The clone gives every caller nested objects of its own. Without it, a change to a returned
  // value would also change the table, and with it the rows of later calls.
  return presets.map(([suffix, name, value]) => ({ id: ID_PREFIX + suffix, name, value: structuredClone(value), createdAt }))
}
