/** Words that coding agents append to their model ids. */
const KNOWN_REASONING_LEVELS: readonly string[] = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra']

const toLevel = (text: string) => KNOWN_REASONING_LEVELS.find(level => level === text.trim().toLowerCase())

/** Splits "model[high]" and "model/high", which older agents answer, into the model and its reasoning level. */
export function parseLegacyCodexRuntimeModelId(modelId: string | null | undefined): { normalizedModelId: string | null, reasoningValue: string | null } {
  const text = modelId?.trim()
  if (!text)
    return { normalizedModelId: null, reasoningValue: null }

  const bracket = text.endsWith(']') ? text.lastIndexOf('[') : -1
  for (const [end, suffix] of [
    [bracket, text.slice(bracket + 1, -1)],
    [text.lastIndexOf('/'), text.slice(text.lastIndexOf('/') + 1)],
  ] as const) {
    const model = text.slice(0, Math.max(end, 0)).trim()
    const level = toLevel(suffix)
    if (model && level)
      return { normalizedModelId: model, reasoningValue: level }
  }
  return { normalizedModelId: text, reasoningValue: null }
}
