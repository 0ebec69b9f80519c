/** The parsed value; null for nothing and for text that does not parse. */
export function tryParseJson(text: string | null | undefined): unknown {
  if (text === null || text === undefined)
    return null
  try {
    return JSON.parse(text)
  }
  catch {
    return null
  }
}

/** JSON text; null for nothing and for what cannot be written as JSON. */
export function tryStringifyJson(value: unknown, indentation?: number): string | null {
  if (value === null || value === undefined)
    return null
  try {
    return JSON.stringify(value, null, indentation) ?? null
  }
  catch {
    return null
  }
}

/** An independent copy of a stored record, also of one that the screen watches. */
export function copyRecord<T>(record: T): T {
  return record === null || record === undefined ? record : JSON.parse(JSON.stringify(record)) as T
}
