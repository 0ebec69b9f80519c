/** Logos by a part of a model's name; the first part that a name contains decides. */
const MODEL_LOGOS: [fragment: string, icon: string][] = [
  ['cogito', 'IconCogito'],
  ['deepseek', 'IconDeepSeek'],
  ['claude', 'IconClaude'],
  ['gemini', 'IconGemini'],
  ['gemma', 'IconGemini'],
  ['grok', 'IconXAI'],
  ['qwen', 'IconQwen'],
  ['qwq', 'IconQwen'],
  ['gpt', 'IconOpenAI'],
  ['dall-e', 'IconOpenAI'],
  ['text-embedding-3', 'IconOpenAI'],
  ['mistral', 'IconMistral'],
  ['mixtral', 'IconMistral'],
  ['magistral', 'IconMistral'],
  ['ministral', 'IconMistral'],
  ['devstral', 'IconMistral'],
  ['codestral', 'IconMistral'],
  ['granite', 'IconGranite'],
  ['command-r', 'IconCohere'],
  ['command-a', 'IconCohere'],
  ['glm', 'IconZAI'],
  ['kimi', 'IconKimi'],
  ['minimax', 'IconMinimax'],
  ['sonar', 'IconPerplexity'],
  // Last: other models are trained from Llama and name it, too.
  ['llama', 'IconMeta'],
]

export function findModelLogo(modelId: string): string | undefined {
  const name = modelId.toLowerCase()
  return MODEL_LOGOS.find(([fragment]) => name.includes(fragment))?.[1]
}
