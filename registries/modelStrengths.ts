/**
 * How well well-known models do each kind of work, from 0 to 100: an editorial estimate and no measurement.
 * The numbers stand in the order of STRENGTHS.
 */
export const STRENGTHS = ['jak', 'ca', 'aca', 'daa', 'ifa', 'la', 'ma', 'pp', 'ra', 'sim', 'stg', 'sum'] as const

/** Where a model can be called, and by which id; prices and sizes are found by both. */
export interface RemoteModel { vendorId: string, id: string, maxOutputTokens?: number }

/**
 * The union lets an entry have either remote or local, never both and never neither. The opposite
 * field is declared as optional and undefined so that both can be read on any entry without a
 * cast, and so that testing one of them tells TypeScript which kind it has.
 */
export type ModelStrengths = {
  /** Unique in this list. */
  model: string
  /**
   * For a remote entry this is the vendor that serves the model, for a local one its maker.
   * GPT-OSS 120B therefore stands under Groq, while GPT-OSS 20B, which runs locally, stands under
   * OpenAI.
   */
  provider: string
  strengths: string
} & (
  | { remote: RemoteModel, local?: undefined }
  /** A model that runs on the user's own machine, by its name in the Ollama library. */
  | { local: string, remote?: undefined }
)

/** Sizes of replies stand here where the vendor's own catalogue does not tell them. */
const remote = (provider: string, vendorId: string, maxOutputTokens?: number) => (model: string, id: string, strengths: string): ModelStrengths => ({ model, provider, strengths, remote: { vendorId, id, maxOutputTokens } })
/**
 * Fixes the maker first and returns a function for its models, so that a row below holds only what
 * differs. The second argument there is the Ollama name with its tag: gemma('Gemma 3 4B',
 * 'gemma3:4b', …) yields provider 'Google' and local 'gemma3:4b'. No reply size is kept for local
 * models.
 */
const local = (provider: string) => (model: string, name: string, strengths: string): ModelStrengths => ({ model, provider, strengths, local: name })

/**
 * The size applies to each model made with this helper. GPT-4.1 and GPT-4o mini have smaller
 * limits, 32,768 and 16,384, and so call remote directly with their own number.
 */
const openAI = remote('OpenAI', 'openai', 128_000)
/**
 * No size is passed, so these entries have maxOutputTokens present but undefined; test its value
 * and not whether the key exists.
 */
const anthropic = remote('Anthropic', 'anthropic')
/**
 * Google has two helpers, this one for models called through its API and gemma for those run
 * locally. Both give the same provider, so provider alone does not tell where a model runs.
 */
const google = remote('Google', 'googleGenerative', 65_536)
const xAI = remote('xAI', 'xai', 128_000)
const deepSeek = remote('DeepSeek', 'deepseek', 384_000)

const alibaba = local('Alibaba')
const gemma = local('Google')
const meta = local('Meta')
const microsoft = local('Microsoft')
const mistral = local('Mistral AI')

/**
 * The numbers are matched to STRENGTHS by position alone. In '33 20 7 23 38 46 26 52 23 54 41 48'
 * for Gemma 3 1B, the third number, 7, belongs to 'aca' and the sixth, 46, to 'la'. The type is a
 * plain string, so a row with eleven numbers would pass the type check and shift the meaning of
 * those after the gap. Adding, removing or moving a key in STRENGTHS means changing each row at
 * the same position.
 */
export const modelStrengths: ModelStrengths[] = [
  openAI('GPT-6 Astra', 'gpt-6-astra', '98 96 96 96 96 94 98 93 98 92 92 95'),
  openAI('GPT-6 Sol', 'gpt-6-sol', '95 94 94 94 95 92 96 92 95 92 89 94'),
  openAI('GPT-6 Luna', 'gpt-6-luna', '87 86 84 86 89 86 88 87 86 89 80 89'),
  openAI('GPT-5.6 Sol', 'gpt-5.6-sol', '94 93 93 93 94 91 95 91 94 91 88 93'),
  openAI('GPT-5.6 Terra', 'gpt-5.6-terra', '91 90 89 90 92 89 92 90 91 90 85 91'),
  openAI('GPT-5.6 Luna', 'gpt-5.6-luna', '85 83 80 84 87 84 85 86 83 88 78 87'),
  openAI('GPT-5.5', 'gpt-5.5', '93 92 91 92 93 91 94 90 93 90 87 92'),
  openAI('GPT-5.4', 'gpt-5.4', '91 90 89 90 92 90 92 89 91 89 85 91'),
  openAI('GPT-5.4 mini', 'gpt-5.4-mini', '84 83 79 82 86 83 85 85 82 87 76 86'),
  openAI('GPT-5.4 nano', 'gpt-5.4-nano', '73 70 62 71 78 75 74 79 70 82 66 79'),
  openAI('GPT-5', 'gpt-5', '88 87 85 87 89 87 90 87 89 87 82 88'),
  openAI('GPT-5 mini', 'gpt-5-mini', '80 78 73 78 83 80 83 82 79 84 72 83'),
  remote('OpenAI', 'openai', 32_768)('GPT-4.1', 'gpt-4.1', '79 77 70 77 85 84 72 86 73 86 79 86'),
  remote('OpenAI', 'openai', 16_384)('GPT-4o mini', 'gpt-4o-mini', '65 61 45 63 71 74 58 79 57 80 68 78'),

  anthropic('Claude Fable 5.1', 'claude-fable-5-1', '98 98 98 96 96 97 96 96 97 94 97 96'),
  anthropic('Claude Opus 5.5', 'claude-opus-5-5', '97 97 97 95 96 96 95 95 96 94 96 96'),
  anthropic('Claude Sonnet 5.5', 'claude-sonnet-5-5', '94 95 95 92 94 94 91 94 92 93 93 94'),
  anthropic('Claude Haiku 5.5', 'claude-haiku-5-5', '87 88 86 85 89 89 83 90 84 91 86 90'),
  anthropic('Claude Opus 4.8', 'claude-opus-4-8', '94 95 95 92 94 94 91 94 93 92 94 94'),
  anthropic('Claude Sonnet 4.6', 'claude-sonnet-4-6', '90 92 91 88 91 92 87 92 88 91 90 92'),
  anthropic('Claude Opus 4.5', 'claude-opus-4-5', '90 92 91 88 91 93 87 93 89 91 92 92'),
  anthropic('Claude Haiku 4.5', 'claude-haiku-4-5', '80 82 79 78 84 85 76 87 77 88 80 87'),

  google('Gemini 3.8 Flash', 'gemini-3.8-flash', '91 89 88 91 90 90 92 89 91 91 85 92'),
  google('Gemini 3.5 Flash', 'gemini-3.5-flash', '88 86 84 88 88 88 89 88 88 90 83 91'),
  google('Gemini 3.5 Flash Lite', 'gemini-3.5-flash-lite', '79 75 68 78 81 82 79 84 77 86 74 86'),
  google('Gemini 3.1 Pro', 'gemini-3.1-pro-preview', '92 90 87 92 90 92 94 90 93 90 88 93'),

  xAI('Grok 4.7', 'grok-4.7', '91 89 88 90 88 88 93 86 92 86 85 89'),
  xAI('Grok 4.5', 'grok-4.5', '88 86 84 87 86 86 91 85 89 85 83 87'),

  deepSeek('DeepSeek V4 Pro', 'deepseek-v4-pro', '89 88 86 88 87 86 92 85 90 86 81 88'),

  remote('Groq', 'groq', 65_536)('GPT-OSS 120B', 'openai/gpt-oss-120b', '77 74 65 76 77 75 83 77 79 80 66 79'),
  remote('Groq', 'groq', 8_192)('Llama 4 Maverick', 'meta-llama/llama-4-maverick-17b-128e-instruct', '70 64 46 69 74 78 67 79 64 79 70 80'),

  alibaba('Qwen3 32B', 'qwen3:32b', '71 68 55 70 73 73 79 74 74 76 65 75'),
  alibaba('Qwen3 4B', 'qwen3:4b', '54 48 32 51 58 58 64 63 54 66 49 63'),
  alibaba('Qwen3 1.7B', 'qwen3:1.7b', '40 32 16 35 44 45 48 52 37 54 36 51'),
  alibaba('Qwen3-VL 4B', 'qwen3-vl:4b', '54 45 29 54 57 58 60 62 53 65 48 62'),
  alibaba('Qwen3 Coder 30B', 'qwen3-coder:30b', '66 79 72 68 70 63 69 66 65 68 52 68'),
  alibaba('Qwen2.5 Coder 7B', 'qwen2.5-coder:7b', '46 62 35 51 53 48 51 54 45 56 36 54'),
  gemma('Gemma 4 E2B', 'gemma4:e2b', '53 43 27 47 57 63 51 66 49 68 57 65'),
  gemma('Gemma 3 27B', 'gemma3:27b', '67 59 38 63 69 77 66 78 61 79 73 77'),
  gemma('Gemma 3 4B', 'gemma3:4b', '50 38 18 42 54 62 47 66 42 68 56 63'),
  gemma('Gemma 3 1B', 'gemma3:1b', '33 20 7 23 38 46 26 52 23 54 41 48'),
  meta('Llama 4 Scout', 'llama4:scout', '64 57 39 62 69 74 60 75 57 76 65 76'),
  meta('Llama 3.3 70B', 'llama3.3:70b', '67 61 42 64 75 76 61 78 60 78 69 78'),
  meta('Llama 3.2 3B', 'llama3.2:3b', '40 30 14 33 48 52 33 59 30 61 46 57'),
  microsoft('Phi-4 14B', 'phi4:14b', '60 57 31 60 59 63 70 67 63 70 53 68'),
  microsoft('Phi-4 mini', 'phi4-mini:3.8b', '45 38 18 42 49 51 53 58 43 61 41 57'),
  mistral('Mistral Small 3.2', 'mistral-small3.2:24b', '66 61 46 63 72 74 61 76 59 77 67 77'),
  mistral('Magistral 24B', 'magistral:24b', '66 61 45 65 67 72 74 73 71 74 63 73'),
  mistral('Mistral Nemo 12B', 'mistral-nemo:12b', '50 40 20 43 54 64 39 69 38 69 63 67'),
  mistral('Devstral 24B', 'devstral:24b', '61 75 71 62 68 61 60 64 60 66 50 66'),
  mistral('Codestral 22B', 'codestral:22b', '49 68 38 53 56 53 49 57 46 58 40 57'),
  local('OpenAI')('GPT-OSS 20B', 'gpt-oss:20b', '68 65 53 68 70 66 78 69 71 73 55 71'),
  local('DeepSeek')('DeepSeek R1 14B', 'deepseek-r1:14b', '58 55 31 58 56 60 75 63 69 66 50 64'),
]
