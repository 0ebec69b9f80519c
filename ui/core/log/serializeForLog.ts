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
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, serializeForLog(inner, seen)]))
}
