/** The messages of an error and of all its causes, in lower case, one a line. */
export function collectErrorMessages(error: unknown): string {
  const messages: string[] = []
  const seen = new Set<unknown>()
  let current = error
  // The set ends the walk when causes form a circle.
  while (current !== null && current !== undefined && !seen.has(current)) {
    seen.add(current)
    // A thrown value that is no object, such as a string, is its own message and has no cause.
    const { message, cause } = typeof current === 'object' ? current as { message?: unknown, cause?: unknown } : { message: current }
    if (message !== undefined)
      messages.push(String(message).toLowerCase())
    current = cause
  }
  return messages.join('\n')
}

/**
 * The words must be in lower case, as the collected text is. A match in a cause is enough: "Save
 * failed" caused by "UNIQUE constraint failed: settings.key" is an id conflict.
 */
function says(...words: string[]) {
  return (error: unknown): boolean => {
    const text = collectErrorMessages(error)
    return words.some(word => text.includes(word))
  }
}

export const isMissingColumnError = says('no such column', 'has no column named')
export const isIdConflictError = says('unique constraint failed', 'primary key constraint')
export const isForeignKeyError = says('foreign key constraint failed')
export const isJsonParseError = says('is not valid json', 'json parse error', 'unexpected token', 'json at position')
