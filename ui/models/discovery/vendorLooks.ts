import { t } from '#ui/core/i18n/i18n.ts'

interface VendorLook { label: string, icon: string }

/** Name and icon of every kind of provider. */
export const VENDOR_LOOKS = {
  openai: { label: 'OpenAI', icon: 'IconOpenAI' },
  anthropic: { label: 'Anthropic', icon: 'IconClaude' },
  googleGenerative: { label: 'Google Gemini', icon: 'IconGemini' },
  azure: { label: 'Azure OpenAI', icon: 'IconAzure' },
  amazonBedrock: { label: 'Amazon Bedrock', icon: 'IconAWS' },
  openRouter: { label: 'OpenRouter', icon: 'IconOpenRouter' },
  deepseek: { label: 'DeepSeek', icon: 'IconDeepSeek' },
  groq: { label: 'Groq', icon: 'IconGroq' },
  xai: { label: 'xAI', icon: 'IconXAI' },
  fal: { label: 'fal', icon: 'tabler:video' },
  openaiCompatible: { label: 'OpenAI Compatible', icon: 'IconOpenAICompatible' },
  lmStudio: { label: 'LM Studio', icon: 'IconLMStudio' },
  ollamaRemote: { label: 'Ollama', icon: 'IconOllama' },
  mlxRemote: { label: 'Remote MLX', icon: 'IconMLX' },
  vornRemote: { label: 'Remote Vorn Instance', icon: 'IconRemote' },
  vornPelloreProxy: { label: 'Pellore', icon: 'IconVornPellore' },
  vornLocal: { label: 'Vorn Local AI', icon: 'IconVorn' },
  llamacpp: { label: 'LLaMA.cpp', icon: 'IconLlamaCpp' },
  mlx: { label: 'MLX', icon: 'IconMLX' },
  zivuCliProxy: { label: 'Zivu CLI Proxy', icon: 'IconZivu' },
  vornHalyx: { label: 'Vorn Halyx', icon: 'IconHalyx' },
} satisfies Record<string, VendorLook>

/** A new vendor begins in the table above. The compiler then names where its protocol goes; `providerDefinitions.ts` puts it into the form. */
export type VendorId = keyof typeof VENDOR_LOOKS

/** For the id of a stored record, which may be of a vendor that is gone. */
export const findVendorLook = (vendorId: string): VendorLook | undefined => (VENDOR_LOOKS as Record<string, VendorLook>)[vendorId]

const TRANSLATED_NAMES: Record<string, string> = {
  openaiCompatible: 'modelHub.vendorNames.openaiCompatible',
  mlxRemote: 'modelHub.vendorNames.mlxRemote',
  vornRemote: 'onboard.remoteName',
}

/** The name that the user reads. Stored records have the one of the table, whatever the language. */
export const vendorName = (vendorId: string): string => TRANSLATED_NAMES[vendorId] ? t(TRANSLATED_NAMES[vendorId]) : findVendorLook(vendorId)?.label ?? vendorId
