import type { CallParams } from './modelParams.ts'

/** Samplers that a llama.cpp server knows and the client library does not, under the server's names. */
const LLAMA_SAMPLERS: Record<string, string> = {
  topK: 'top_k',
  minP: 'min_p',
  repeatPenalty: 'repeat_penalty',
  repeatLastN: 'repeat_last_n',
  mirostat: 'mirostat',
  mirostatTau: 'mirostat_tau',
  mirostatEta: 'mirostat_eta',
}

/** The samplers of a llama.cpp server travel as options of the vendor; its other parameters were set when it started. */
export function adjustServerParams(vendorId: string, params: CallParams): CallParams {
  if (vendorId !== 'llamacpp')
    return params
  const rest = { ...params }
  const samplers: Record<string, unknown> = {}
  for (const [key, name] of Object.entries(LLAMA_SAMPLERS)) {
    if (rest[key] !== undefined)
      samplers[name] = rest[key]
    delete rest[key]
  }
  return Object.keys(samplers).length > 0
    ? { ...rest, providerOptions: { ...params.providerOptions, openai: { ...samplers, ...params.providerOptions?.openai } } }
    : rest
}
