const FAMILIES = ['Gemma', 'Qwen', 'Mistral', 'Llama', 'gpt-oss', 'Granite', 'Phi', 'DeepSeek', 'SmolLM', 'Nemotron', 'OLMo', 'GLM']
const SHOWN = 6

/** A few families of models in a new order each time; what was searched for lately comes last. */
export function suggestSearches(recent: readonly string[]): string[] {
  const known = new Set(recent.map(query => query.toLowerCase()))
  return FAMILIES
    .map(family => ({ family, place: Math.random() + (known.has(family.toLowerCase()) ? 1 : 0) }))
    .sort((a, b) => a.place - b.place)
    .slice(0, SHOWN)
    .map(({ family }) => family)
}
