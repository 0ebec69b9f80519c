/*
 * Checks which parameters `toClientSettings` passes to the client library, which it moves into
 * options or a header, and which it holds back.
 */
import type { CallParams } from './modelParams.ts'
import { expect, it } from 'vitest'
import { toClientSettings } from './clientSettings.ts'

// The first row goes through the function twice: `budget_tokens` is renamed and moved, then the
// result is sorted again.
it.each<[string, string, CallParams, object]>([
  ['gives a thinking budget to the adapter, which makes room for it', 'anthropic', { maxOutputTokens: 8000, thinking: { type: 'enabled', budget_tokens: 16000 } }, { maxOutputTokens: 8000, providerOptions: { anthropic: { thinking: { type: 'enabled', budgetTokens: 16000 } } } }],
  ['sends Top K where only the adapter does not know it', 'openaiCompatible', { topK: 40 }, { headers: { 'x-extra-parameters': '%7B%22top_k%22%3A40%7D' } }],
  ['keeps what the program heeds itself', 'openai', { temperature: 1, contextMessagesCount: 5, numCtx: 8192, nativeTools: {} }, { temperature: 1 }],
])('%s', (_, vendorId, params, expected) => expect(toClientSettings(vendorId, params)).toEqual(expected))
