import type { ModelPurposes } from '#ui/data/schema/modelInfo.ts'
import { currentLanguage } from '#ui/core/i18n/languageFormats.ts'

const XAI_IMAGE_MODEL = /^grok-(?:\d+-)?(?:imagine-)?image\b/i
const OPENAI_IMAGE_MODEL = /(?:^|\/)(?:gpt-image|chatgpt-image|dall-e)-/i

const IMAGE_NOUN = String.raw`(?:image|picture|photo(?:graph)?|illustration|drawing|painting|sketch|logo|icon|poster|wallpaper|portrait|avatar|banner|artwork|sticker|cartoon|comic|render(?:ing)?)s?`
const IMAGE_REQUESTS = [
  /^(?:please\s+|can you\s+|could you\s+|i(?:'d| would) like (?:you )?to\s+)?(?:draw|paint|sketch|illustrate)\b/i,
  // With a preposition between verb and noun, no picture is asked for: "a list of image formats".
  new RegExp(
    String.raw`\b(?:generate|create|make|design|render|produce|give me|show me|i (?:want|need))(?:\s+(?:for\s+(?:me|us)|(?!(?:for|of|about|to|in|from|with|that|how|why|what)\b)[\w',-]+)){0,6}?\s+${IMAGE_NOUN}\b`,
    'i',
  ),
  new RegExp(String.raw`^(?:an?|the)?\s*(?:[\w-]+\s+){0,3}${IMAGE_NOUN}\s+(?:of|showing|with)\b`, 'i'),
  // "Draw" in the program's other languages. Forms that mean something else, too, only count before certain words.
  /^(?:zeichnen?|skizziere|male?(?=\s+(?:mir|uns|eine?n?|das|den)\s)|dessine[rz]?|peins|peignez|dibuj(?:ar|[ae])|dib[uú]jame|p[ií]ntame|pint[ae]|disegn(?:a|ami|are|ate)|dipingi(?:mi)?|desenh(?:ar|[ae])|(?:на)?рисуй(?:те)?|изобрази(?:те)?)(?!\p{L})/iu,
  /^(?:[请請再]|帮我|幫我|给我|給我)*(?:[画畫](?=[一个個出张張幅只隻下])|绘制|繪製)/,
  /(?:描いて|描画して)(?:ください|下さい|くれますか|ほしい|欲しい|ちょうだい)?[。！？!?\s]*$/,
]
const isImageRequest = (prompt: string) => IMAGE_REQUESTS.some(pattern => pattern.test(prompt.trim()))

/** Words that only mean something together with an earlier picture or answer. */
const FOLLOW_UPS = [
  /\b(?:it|that|this|them|those|these|same|previous|above|earlier|last|again|instead)\b/,
  /^(?:now|and|but|also|more|less|another|add|remove|change|replace|turn|try|with|without)\b/,
]

const ENGLISH_WORDS = /\b(?:the|of|with|and)\b/i
/** When the program is in English, a prompt without foreign letters is mostly English. */
const isEnglish = (prompt: string) => ENGLISH_WORDS.test(prompt) || (/^en\b/.test(currentLanguage()) && /^\p{ASCII}*$/u.test(prompt))

const CONTEXT_MESSAGES = 6
const CONTEXT_LENGTH = 6000

interface RoutingQuestion {
  model?: { id: string, metadata?: { purpose?: ModelPurposes } } | null
  descriptiveProviderId?: string
  prompt: string
}

/** Not every model under Google's address makes pictures by the vendor's own picture interface. */
const drawsInChat = (modelId: string, vendorId: string | undefined) => vendorId === 'googleGenerative' && !modelId.startsWith('gemini-')

function isImageModelOfVendor(modelId: string, vendorId: string | undefined): boolean {
  if (vendorId === 'xai')
    return XAI_IMAGE_MODEL.test(modelId)
  return OPENAI_IMAGE_MODEL.test(modelId) && (!vendorId || ['openai', 'azure', 'openaiCompatible'].includes(vendorId))
}

/** Whether a prompt asks for a picture and not for an answer. */
export function shouldRouteToImageGeneration({ model, descriptiveProviderId, prompt }: RoutingQuestion): boolean {
  const purpose = model?.metadata?.purpose ?? {}
  if (!model || !purpose.image || purpose.video || drawsInChat(model.id, descriptiveProviderId))
    return false
  const isImageOnly = Object.entries(purpose).every(([name, isTrue]) => name === 'image' || !isTrue)
  if (isImageOnly || isImageModelOfVendor(model.id, descriptiveProviderId))
    return true
  if (purpose.text && (model.id.startsWith('@route/') || descriptiveProviderId === 'openaiCompatible'))
    return isImageRequest(prompt)
  return !purpose.text
}

/** The prompt, with the latest conversation before it if it refers to that. In other languages than English this cannot be told: there only plain requests stand alone. */
export function buildImageRequestPrompt(prompt: string, messages: { role: 'user' | 'assistant', text: string }[]): string {
  const wording = prompt.toLowerCase().trim()
  if (!FOLLOW_UPS.some(pattern => pattern.test(wording)) && (isImageRequest(prompt) || isEnglish(prompt)))
    return prompt
  const context = messages
    .filter(({ text }) => text.trim())
    .slice(-CONTEXT_MESSAGES)
    .map(({ role, text }) => `${role === 'user' ? 'User' : 'Assistant'}: ${text.trim()}`)
    .join('\n')
    .slice(-CONTEXT_LENGTH)
  return context ? `Use this conversation context to resolve the image request:\n${context}\n\nImage request: ${prompt}` : prompt
}
