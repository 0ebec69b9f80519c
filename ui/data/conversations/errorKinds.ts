/** The lower-case messages of an error and of its causes. */
export function collectErrorMessageChain(error: unknown): string[] {
  const messages: string[] = []
  // Remembers the causes already visited, so that errors which name each other as cause don't loop
  // forever.
  const seen = new Set<unknown>()
  let current = error
  while (current !== null && current !== undefined && !seen.has(current)) {
    seen.add(current)
    // A thrown string or number has no cause, so it ends the chain as its last message.
    if (typeof current !== 'object')
      return [...messages, String(current).toLowerCase()]
    const { message, cause } = current as { message?: unknown, cause?: unknown }
    // A plain object without a message adds nothing, but its cause is still followed.
    if (typeof message === 'string' || current instanceof Error)
      messages.push(String(message ?? '').toLowerCase())
    current = cause
  }
  return messages
}

/**
 * The words must be lower case, like the messages they are compared with. One match anywhere in
 * the chain is enough, so wrapped database errors are recognized.
 */
const says = (...words: string[]) => (error: unknown) => collectErrorMessageChain(error).some(message => words.some(word => message.includes(word)))

export const isMissingColumnError = says('no such column', 'has no column named')
export const isIdConflictError = says('unique constraint failed', 'primary key constraint')
export const isForeignKeyError = says('foreign key constraint failed')
export const isJsonParseError = says('is not valid json', 'json parse error', 'unexpected token', 'json at position')
