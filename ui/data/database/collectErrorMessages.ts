/** The messages of an error and of all its causes, in lower case. */
export function collectErrorMessages(error: unknown): string {
  const seen = new Set<unknown>()
  const messages: string[] = []
  let current = error
  while (current !== null && current !== undefined && !seen.has(current)) {
    seen.add(current)
    if (typeof current !== 'object') {
      messages.push(String(current))
      break
    }
    const { message, cause } = current as { message?: unknown, cause?: unknown }
    if (typeof message === 'string')
      messages.push(message)
    current = cause
  }
  return messages.join(' ').toLowerCase()
}
