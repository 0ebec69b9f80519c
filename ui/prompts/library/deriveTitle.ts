const LONGEST_TITLE = 40

/** The beginning of a text's first line that has words: a command for an agent begins with "---". */
export function deriveTitle(text: string): string {
  const lines = text.trim().split('\n')
  const line = lines.find(line => /[\p{L}\p{N}]/u.test(line)) ?? lines[0]!
  return [...line.trim()].slice(0, LONGEST_TITLE).join('')
}
