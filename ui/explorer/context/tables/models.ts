/** How exactly a model's weights are stored. The texts under `quantizations` name them. */
export const EXPLORER_QUANTIZATIONS = ['fp16', 'int8', 'q4', 'q5'] as const
/**
 * Derived from the list, so a new entry there widens this type by itself. The `as const` is what
 * keeps the single names; without it this would be plain `string`.
 */
export type Quantization = typeof EXPLORER_QUANTIZATIONS[number]

/** Bytes that one number of the conversation's memory takes. The texts under `kvCacheDtypes` name them. */
export const EXPLORER_KV_CACHE_DTYPES = { fp16: 2, bf16: 2, fp8: 1, int8: 1, q4: 0.5 }
/**
 * Only the names; the bytes are looked up in the table. Two names can stand for the same size, as
 * 'fp16' and 'bf16' do with 2 bytes, so a size cannot be turned back into a name.
 */
export type KvCacheDtype = keyof typeof EXPLORER_KV_CACHE_DTYPES

/**
 * The shape of a model, as far as memory depends on it. By the usual arithmetic, one token of
 * conversation takes 2 × layers × KV heads × (hidden size / attention heads) numbers, the 2 being
 * for keys and values. For '7b' that is 2 × 32 × 8 × 128 = 65536 numbers, or 131072 bytes at 2
 * bytes each.
 */
export interface ModelSizePreset {
  /**
   * Repeats the property name under which the entry stands in the table. `findModel` goes by the
   * property name, so the two have to stay equal.
   */
  key: string
  /**
   * `presetName` splits this at the last bracket, and translates the note if it is "generic" with
   * a known size word or begins with "e.g., ". Any other note is shown as written.
   */
  name: string
  /** In billions. */
  paramsB: number
  /**
   * In tokens. It does not grow with the size of the model: '7b' has 131072, the larger '13b' only
   * 4096.
   */
  trainedContextLength: number
  /**
   * Each layer keeps keys and values of its own, so the conversation's memory grows in step with
   * this number.
   */
  numLayers: number
  /**
   * Divided by `numAttentionHeads` it gives the width of one head, so it has to be a multiple of
   * that. The entries come to 128, except '0.6b' with 1024 / 16 = 64.
   */
  hiddenSize: number
  /**
   * Matters for the conversation's memory only through the width of a head; how many heads are
   * stored is told by `numKVHeads`.
   */
  numAttentionHeads: number
  /**
   * Attention heads may share keys and values, which makes this smaller than `numAttentionHeads`.
   * In '0.6b' and '13b' nothing is shared, so '13b' stores 40 heads per layer where '7b' stores 8.
   */
  numKVHeads: number
  /**
   * In the entries 'fp16' is twice `paramsB` and 'int8' equal to it, at 2 bytes and 1 byte per
   * parameter; 'q4' lies somewhat above half, such as 4.5 for 8 billion. The type lets a
   * quantization be absent, so readers have to expect undefined.
   */
  weightGB: Partial<Record<Quantization, number>>
}

/** Round numbers to learn with, not facts about single models. Shared links hold the keys, so "7b" stays for a model of 8 billion. */
export const EXPLORER_MODELS: Record<string, ModelSizePreset> = {
  '0.6b': {
    key: '0.6b',
    name: '0.6B (generic tiny)',
    paramsB: 0.6,
    trainedContextLength: 32768,
    numLayers: 24,
    hiddenSize: 1024,
    numAttentionHeads: 16,
    numKVHeads: 16,
    weightGB: { fp16: 1.2, int8: 0.6, q4: 0.35, q5: 0.42 },
  },
  '1.7b': {
    key: '1.7b',
    name: '1.7B (generic small)',
    paramsB: 1.7,
    trainedContextLength: 32768,
    numLayers: 28,
    hiddenSize: 2048,
    numAttentionHeads: 16,
    numKVHeads: 8,
    weightGB: { fp16: 3.4, int8: 1.7, q4: 0.95, q5: 1.2 },
  },
  '2b': {
    key: '2b',
    name: '2B (generic small)',
    paramsB: 2,
    trainedContextLength: 32768,
    numLayers: 24,
    hiddenSize: 2048,
    numAttentionHeads: 16,
    numKVHeads: 8,
    weightGB: { fp16: 4, int8: 2, q4: 1.2, q5: 1.5 },
  },
  '3b': {
    key: '3b',
    name: '3B (generic small)',
    paramsB: 3,
    trainedContextLength: 65536,
    numLayers: 32,
    hiddenSize: 3072,
    numAttentionHeads: 24,
    numKVHeads: 8,
    weightGB: { fp16: 6, int8: 3, q4: 1.7, q5: 2.1 },
  },
  '4b': {
    key: '4b',
    name: '4B (generic small)',
    paramsB: 4,
    trainedContextLength: 8192,
    numLayers: 32,
    hiddenSize: 4096,
    numAttentionHeads: 32,
    numKVHeads: 8,
    weightGB: { fp16: 8, int8: 4, q4: 2.3, q5: 2.8 },
  },
  '6b': {
    key: '6b',
    name: '6B (generic small)',
    paramsB: 6,
    trainedContextLength: 32768,
    numLayers: 32,
    hiddenSize: 4096,
    numAttentionHeads: 32,
    numKVHeads: 8,
    weightGB: { fp16: 12, int8: 6, q4: 3.4, q5: 4.2 },
  },
  '7b': {
    key: '7b',
    name: '7B (e.g., Llama 3.1 8B)',
    paramsB: 8,
    trainedContextLength: 131072,
    numLayers: 32,
    hiddenSize: 4096,
    numAttentionHeads: 32,
    numKVHeads: 8,
    weightGB: { fp16: 16, int8: 8, q4: 4.5, q5: 5.5 },
  },
  '9b': {
    key: '9b',
    name: '9B (generic mid)',
    paramsB: 9,
    trainedContextLength: 32768,
    numLayers: 42,
    hiddenSize: 3584,
    numAttentionHeads: 28,
    numKVHeads: 8,
    weightGB: { fp16: 18, int8: 9, q4: 5.1, q5: 6.3 },
  },
  '13b': {
    key: '13b',
    name: '13B (e.g., Llama 2 13B)',
    paramsB: 13,
    trainedContextLength: 4096,
    numLayers: 40,
    hiddenSize: 5120,
    numAttentionHeads: 40,
    numKVHeads: 40,
    weightGB: { fp16: 26, int8: 13, q4: 7.5, q5: 9 },
  },
  '17b': {
    key: '17b',
    name: '17B (generic mid)',
    paramsB: 17,
    trainedContextLength: 131072,
    numLayers: 48,
    hiddenSize: 6144,
    numAttentionHeads: 48,
    numKVHeads: 8,
    weightGB: { fp16: 34, int8: 17, q4: 9.6, q5: 12 },
  },
  '14b': {
    key: '14b',
    name: '14B (generic mid)',
    paramsB: 14,
    trainedContextLength: 131072,
    numLayers: 48,
    hiddenSize: 5120,
    numAttentionHeads: 40,
    numKVHeads: 8,
    weightGB: { fp16: 28, int8: 14, q4: 8, q5: 9.8 },
  },
  '27b': {
    key: '27b',
    name: '27B (generic mid)',
    paramsB: 27,
    trainedContextLength: 32768,
    numLayers: 56,
    hiddenSize: 7168,
    numAttentionHeads: 56,
    numKVHeads: 8,
    weightGB: { fp16: 54, int8: 27, q4: 15.2, q5: 19 },
  },
  '22b': {
    key: '22b',
    name: '22B (generic mid)',
    paramsB: 22,
    trainedContextLength: 32768,
    numLayers: 56,
    hiddenSize: 6144,
    numAttentionHeads: 48,
    numKVHeads: 8,
    weightGB: { fp16: 44, int8: 22, q4: 12.5, q5: 15.4 },
  },
  '34b': {
    key: '34b',
    name: '34B (generic large)',
    paramsB: 34,
    trainedContextLength: 32768,
    numLayers: 60,
    hiddenSize: 8192,
    numAttentionHeads: 64,
    numKVHeads: 8,
    weightGB: { fp16: 68, int8: 34, q4: 19.2, q5: 24 },
  },
  '32b': {
    key: '32b',
    name: '32B (e.g., Qwen 2.5 32B)',
    paramsB: 32,
    trainedContextLength: 131072,
    numLayers: 64,
    hiddenSize: 5120,
    numAttentionHeads: 40,
    numKVHeads: 8,
    weightGB: { fp16: 64, int8: 32, q4: 18, q5: 22 },
  },
  '70b': {
    key: '70b',
    name: '70B (e.g., Llama 3.1 70B)',
    paramsB: 70,
    trainedContextLength: 131072,
    numLayers: 80,
    hiddenSize: 8192,
    numAttentionHeads: 64,
    numKVHeads: 8,
    weightGB: { fp16: 140, int8: 70, q4: 40, q5: 49 },
  },
  '72b': {
    key: '72b',
    name: '72B (generic huge)',
    paramsB: 72,
    trainedContextLength: 131072,
    numLayers: 80,
    hiddenSize: 8192,
    numAttentionHeads: 64,
    numKVHeads: 8,
    weightGB: { fp16: 144, int8: 72, q4: 41, q5: 51 },
  },
  '110b': {
    key: '110b',
    name: '110B (generic huge)',
    paramsB: 110,
    trainedContextLength: 32768,
    numLayers: 80,
    hiddenSize: 10240,
    numAttentionHeads: 80,
    numKVHeads: 8,
    weightGB: { fp16: 220, int8: 110, q4: 62, q5: 77 },
  },
}

/** Of a conversation that nobody has set a length for. */
export const EXPLORER_DEFAULT_CONTEXT_LENGTH = 4096

/**
 * The check for an own property matters because keys can come from links: plain indexing with
 * 'constructor' would return an inherited function instead of undefined. The match is exact, so
 * '7B' finds nothing.
 */
export const findModel = (key: string): ModelSizePreset | undefined => Object.hasOwn(EXPLORER_MODELS, key) ? EXPLORER_MODELS[key] : undefined
