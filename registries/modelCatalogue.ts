/*
 * Builds the list of vendors and their chat, image and embedding models from one short call per
 * model. Purposes are written as words in a string and turned into flags, and the shared strings
 * build on one another, so a word added to CHAT also reaches SEEING and THINKING. The vendor
 * arrays are finally gathered in one object whose keys become the vendor ids.
 */
import type { ModelPurpose, ProviderModelEntry } from '#ui/data/schema/modelInfo.ts'

/**
 * Well-known models of the vendors, shown before a vendor was asked for its list.
 * What is not certain is left out. A model's reasoning efforts stand where they are resolved, by its name.
 */
interface CatalogueVendor { id: string, models: ProviderModelEntry[] }

function model(id: string, label: string, purposes: string, maxContextSize?: number): ProviderModelEntry {
  // Turns 'image vision text' into { image: true, vision: true, text: true }. The cast switches
  // off checking, so a misspelt purpose becomes a flag of its own, and the words must be parted by
  // exactly one space.
  const purpose = Object.fromEntries((purposes.split(' ') as ModelPurpose[]).map(name => [name, true]))
  // Without a size the key is left out altogether, as for 'gpt-image-1', instead of being present
  // as undefined.
  return { id, label, purpose, ...maxContextSize ? { maxContextSize } : {} }
}

const CHAT = 'text streaming tools'
const SEEING = `${CHAT} vision`
/**
 * Includes vision through SEEING. Reasoning models that take only text, such as
 * 'deepseek-reasoner', therefore spell out their purposes from CHAT.
 */
const THINKING = `${SEEING} coding thinking`

const openai = [
  model('gpt-5.2', 'GPT-5.2', THINKING, 400_000),
  model('gpt-5.1', 'GPT-5.1', THINKING, 400_000),
  model('gpt-5', 'GPT-5', THINKING, 400_000),
  model('gpt-5-mini', 'GPT-5 mini', THINKING, 400_000),
  model('gpt-5-nano', 'GPT-5 nano', THINKING, 400_000),
  model('gpt-4.1', 'GPT-4.1', `${SEEING} coding`, 1_047_576),
  model('gpt-4.1-mini', 'GPT-4.1 mini', `${SEEING} coding`, 1_047_576),
  model('gpt-4.1-nano', 'GPT-4.1 nano', SEEING, 1_047_576),
  model('gpt-4o', 'GPT-4o', SEEING, 128_000),
  model('gpt-4o-mini', 'GPT-4o mini', SEEING, 128_000),
  model('o3', 'o3', THINKING, 200_000),
  model('o4-mini', 'o4-mini', THINKING, 200_000),
  model('gpt-image-1', 'GPT Image 1', 'image'),
  model('text-embedding-3-large', 'Text Embedding 3 Large', 'embedding', 8_192),
  model('text-embedding-3-small', 'Text Embedding 3 Small', 'embedding', 8_192),
]

const anthropic = [
  model('claude-opus-4-5-20251101', 'Claude Opus 4.5', THINKING, 200_000),
  model('claude-sonnet-4-5-20250929', 'Claude Sonnet 4.5', THINKING, 200_000),
  model('claude-haiku-4-5-20251001', 'Claude Haiku 4.5', THINKING, 200_000),
  model('claude-opus-4-1-20250805', 'Claude Opus 4.1', THINKING, 200_000),
]

const googleGenerative = [
  model('gemini-3-pro-preview', 'Gemini 3 Pro Preview', THINKING, 1_048_576),
  model('gemini-2.5-pro', 'Gemini 2.5 Pro', THINKING, 1_048_576),
  model('gemini-2.5-flash', 'Gemini 2.5 Flash', THINKING, 1_048_576),
  model('gemini-2.5-flash-lite', 'Gemini 2.5 Flash-Lite', THINKING, 1_048_576),
  model('gemini-2.5-flash-image', 'Gemini 2.5 Flash Image', 'image vision text'),
  model('imagen-4.0-generate-001', 'Imagen 4', 'image'),
  model('gemini-embedding-001', 'Gemini Embedding', 'embedding', 2_048),
]

const deepseek = [
  model('deepseek-chat', 'DeepSeek Chat', `${CHAT} coding`, 128_000),
  model('deepseek-reasoner', 'DeepSeek Reasoner', `${CHAT} coding thinking`, 128_000),
]

/**
 * The maker's prefix in 'openai/gpt-oss-120b' belongs to the model id; the vendor is still groq.
 */
const groq = [
  model('openai/gpt-oss-120b', 'GPT-OSS 120B', `${CHAT} coding thinking`, 131_072),
  model('openai/gpt-oss-20b', 'GPT-OSS 20B', `${CHAT} coding thinking`, 131_072),
  model('llama-3.3-70b-versatile', 'Llama 3.3 70B Versatile', CHAT, 131_072),
  model('llama-3.1-8b-instant', 'Llama 3.1 8B Instant', CHAT, 131_072),
]

const xai = [
  model('grok-4', 'Grok 4', THINKING, 256_000),
  model('grok-code-fast-1', 'Grok Code Fast 1', `${CHAT} coding thinking`, 256_000),
  model('grok-3', 'Grok 3', CHAT, 131_072),
  model('grok-3-mini', 'Grok 3 mini', `${CHAT} thinking`, 131_072),
]

/**
 * The variable names serve as vendor ids, so renaming googleGenerative would break its match with
 * the other registries.
 */
export const modelCatalogue: { providers: CatalogueVendor[] } = {
  providers: Object.entries({ openai, anthropic, googleGenerative, deepseek, groq, xai }).map(([id, models]) => ({ id, models })),
}
