/** Texts with which splits have opened: nobody has typed them. */
const given = new Set<string>()

/** The text with which a split opens, and below it what somebody was writing in a conversation that is not saved. One that has brought files stays with them when the next one comes. */
export function joinOpeningPrompt(opening: string | undefined, written: string, hasFiles = false): string {
  // After a reload the written text may already hold the opening one.
  if (!opening || written.includes(opening))
    return written
  const before = [...given].find(text => written.startsWith(text)) ?? ''
  if (!hasFiles)
    given.add(opening)
  return [opening, written.slice(before.length).trim()].filter(Boolean).join('\n\n')
}
