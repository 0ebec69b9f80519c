/** US dollars for a million tokens in and out, as the vendors list them for ordinary use. */
const perMillion: Record<string, [input: number, output: number]> = {
  'gpt-5.2': [1.75, 14],
  'gpt-5.1': [1.25, 10],
  'gpt-5': [1.25, 10],
  'gpt-5-mini': [0.25, 2],
  'gpt-5-nano': [0.05, 0.4],
  'gpt-4.1': [2, 8],
  'gpt-4.1-mini': [0.4, 1.6],
  'gpt-4.1-nano': [0.1, 0.4],
  'gpt-4o': [2.5, 10],
  'gpt-4o-mini': [0.15, 0.6],
  'o3': [2, 8],
  'o4-mini': [1.1, 4.4],
  'claude-opus-4-5-20251101': [5, 25],
  'claude-sonnet-4-5-20250929': [3, 15],
  'claude-haiku-4-5-20251001': [1, 5],
  'claude-opus-4-1-20250805': [15, 75],
  'gemini/gemini-2.5-pro': [1.25, 10],
  'gemini/gemini-2.5-flash': [0.3, 2.5],
  'gemini/gemini-2.5-flash-lite': [0.1, 0.4],
  'groq/llama-3.3-70b-versatile': [0.59, 0.79],
  'groq/llama-3.1-8b-instant': [0.05, 0.08],
  'xai/grok-4': [3, 15],
  'xai/grok-code-fast-1': [0.2, 1.5],
  'xai/grok-3': [3, 15],
  'xai/grok-3-mini': [0.3, 0.5],
}

/** Serves until newer prices were fetched. */
export const modelPrices = Object.fromEntries(Object.entries(perMillion).map(([model, [input, output]]) =>
  [model, { input_cost_per_token: input / 1e6, output_cost_per_token: output / 1e6, mode: 'chat' }]))
