/** The JSON-safe form of any value. An object met a second time is written as "[Circular]". */
export function serializeForLog(value: unknown, seen = new Set<object>()): unknown {
  if (typeof value === 'bigint' || typeof value === 'symbol')
    return value.toString()
  if (typeof value === 'function')
    return `[Function ${value.name || 'anonymous'}]`
  if (typeof value !== 'object' || value === null)
    return value

  if (seen.has(value))
    return '[Circular]'
  seen.add(value)

  if (value instanceof Error) {
    const { name, message, stack, cause } = value
    return { name, message, stack, cause: serializeForLog(cause, seen) }
  }
  if (Array.isArray(value))
    return value.map(element => serializeForLog(element, seen))
  if (value instanceof Date)
    return Number.isNaN(value.getTime()) ? 'Invalid Date' : value.toISOString()
  return Object.fromEntries(Object.keys(value).map(key => [key, readSafely(() => serializeForLog((value as Record<string, unknown>)[key], seen))]))
}

/** Reading a property runs code of its owner. */
function readSafely(read: () => unknown): unknown {
  try {
    return read()
  }
  catch {
    return '[Unreadable]'
  }
}
