import { tryParseJson } from '#ui/core/json.ts'

/** Environment variables as the user writes them, as JSON; nothing when they cannot be read. */
export function readVariables(text: string): Record<string, string> | undefined {
  if (text.trim() === '')
    return {}
  const value = tryParseJson(text) as unknown
  if (typeof value !== 'object' || value === null || Array.isArray(value))
    return undefined
  const entries = Object.entries(value)
  return entries.every(([name, entry]) => name !== '' && ['string', 'number', 'boolean'].includes(typeof entry))
    ? Object.fromEntries(entries.map(([name, entry]) => [name, String(entry)]))
    : undefined
}
