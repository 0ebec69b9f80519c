export type OnboardingIntent = 'exploring' | 'work' | 'developer'

interface FirstLibrary {
  /** Names of ready-made personas and titles of ready-made prompts that a newcomer finds in the library. */
  personas: string[]
  prompts: string[]
  /** Further personas to choose from, by name, with what stands beside them. */
  suggested: Record<string, string>
}

/** What the program brings for each answer to its first question. */
export const firstLibraries: Record<OnboardingIntent, FirstLibrary> = {
  exploring: {
    personas: ['Conversation Coach', 'Plain Reader', 'Translator with Notes'],
    prompts: ['Explain It to Me', 'Write an Email', 'Plan a Trip', 'Think a Decision Through'],
    suggested: { 'Everyday Helper': 'tabler:sparkles', 'Brainstorming Partner': 'tabler:bulb', 'Learning Guide': 'tabler:school', 'Writing Companion': 'tabler:writing' },
  },
  work: {
    personas: ['Research Analyst', 'Data Analyst', 'Devil\'s Advocate'],
    prompts: ['Write an Email', 'Minutes from Notes', 'Summarize for a Decision', 'Sort My Tasks'],
    suggested: { 'Meeting Minutes Extractor': 'tabler:notes', 'Executive Brief Writer': 'tabler:file-description', 'Email Thread Summarizer': 'tabler:mail' },
  },
  developer: {
    personas: ['System Designer', 'Data Analyst', 'Privacy Reviewer'],
    prompts: ['Explain Code', 'Review a Change', 'Write Tests', 'Commit Message'],
    suggested: { 'Programming Expert': 'tabler:code', 'Code Review Partner': 'tabler:code-dots', 'Bug Triage Captain': 'tabler:bug' },
  },
}

export interface FirstImageModel {
  vendorId: string
  vendor: string
  icon: string
  model: string
  label: string
  /** The last part of a message key. */
  description: string
}

/** Offered to new users who want to begin with pictures. */
export const firstImageModels: FirstImageModel[] = [
  { vendorId: 'openai', vendor: 'OpenAI', icon: 'IconOpenAI', model: 'gpt-image-2.6-flare', label: 'GPT-Image 2.6 Flare', description: 'openai' },
  { vendorId: 'googleGenerative', vendor: 'Google', icon: 'IconGemini', model: 'gemini-nano-banana-3', label: 'Gemini Nano Banana 3', description: 'google' },
  { vendorId: 'xai', vendor: 'xAI', icon: 'IconXAI', model: 'grok-imagine-image-2.0', label: 'Grok Imagine Image 2.0', description: 'xai' },
]

/** What suits most chats of a vendor at a moderate price; of several that match, the newest is meant. */
export const firstChatModels: Record<string, RegExp> = {
  openai: /^gpt-\d+(?:\.\d+)?-sol$/,
  anthropic: /^claude-sonnet-\d+(?:-\d)?(?:-\d{8})?$/,
  googleGenerative: /^gemini-\d+(?:\.\d+)?-flash$/,
  openRouter: /^anthropic\/claude-sonnet-\d+(?:\.\d+)?$/,
  deepseek: /^deepseek-v\d+-pro$/,
  groq: /^openai\/gpt-oss-\d+b$/,
  xai: /^grok-\d\.\d$/,
}
