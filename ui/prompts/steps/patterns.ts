/**
 * Checks and runs patterns given as text; the search throws on a pattern that does not compile,
 * and its result keeps only the match and its groups.
 */
export interface PatternSearch { text: string, pattern: string, flags?: string }

export function isPattern(pattern: string): boolean {
  try {
    // A RegExp object is always truthy, so false comes only from the catch.
    return Boolean(new RegExp(pattern))
  }
  catch {
    return false
  }
}

/** The first match with its groups. */
export function findMatch({ text, pattern, flags }: PatternSearch): (string | undefined)[] | undefined {
  const match = new RegExp(pattern, flags).exec(text)
  return match ? [...match] : undefined
}
