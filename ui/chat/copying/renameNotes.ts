import { changeLines } from '../render/changeLines.ts'

const DEFINITION = /^[\s>*+-]*\[\^([^\][\s]+)\]:/
/** Code in the line, or the mark of a note with its name. */
const CODE_OR_MARK = /`[^`]+`|\[\^([^\][\s]+)\]/g

/** Puts a prefix before the names of a message's notes: in one text with other messages, all marks "[^1]" would lead to one note. */
export function renameNotes(markdown: string, prefix: string): string {
  const names = new Set<string>()
  changeLines(markdown, (line, isFenced) => {
    const name = isFenced ? undefined : DEFINITION.exec(line)?.[1]
    if (name)
      names.add(name.toLowerCase())
    return line
  })
  // Without a note of that name, "[^a-z]" may be a search pattern.
  const rename = (all: string, name = '') => names.has(name.toLowerCase()) ? `[^${prefix}${name.toLowerCase()}]` : all
  return changeLines(markdown, (line, isFenced) => isFenced ? line : line.replace(CODE_OR_MARK, rename))
}
