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

function isEmpty(value: unknown): boolean {
  return value === null || value === undefined || value === false || value === '' || (typeof value === 'object' && Object.values(value).every(isEmpty))
}

function withoutEmpty(value: unknown): unknown {
  if (Array.isArray(value))
    return value.map(withoutEmpty)
  if (typeof value !== 'object' || value === null)
    return value
  return Object.fromEntries(
    Object.entries(value).filter(([, field]) => !isEmpty(field)).sort(([a], [b]) => a < b ? -1 : 1).map(([key, field]) => [key, withoutEmpty(field)]),
  )
}

/** Whether an edited record says the same as before. What was switched on and off again, or chosen and removed, makes no difference. */
export const isSameContent = (a: unknown, b: unknown): boolean => JSON.stringify(withoutEmpty(a)) === JSON.stringify(withoutEmpty(b))

/** An independent copy of a stored record, also of one that the screen watches. */
export function copyRecord<T>(record: T): T {
  return record === null || record === undefined ? record : JSON.parse(JSON.stringify(record)) as T
}
