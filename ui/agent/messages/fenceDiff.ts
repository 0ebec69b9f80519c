const BEGINNING = /^\s*(?:diff --git |--- .+\n\+\+\+ )/
/** The lines of a diff: changes, the headers of a file, and empty lines whose leading blank got lost. */
const LINE = /^(?:[-+ @\\]|diff --git |index |(?:new|old|deleted|similarity|rename|copy|Binary) |$)/

/** Some agents answer with nothing but a diff. Read as Markdown, its lines would become lists. What the last line will be shows only when it is whole. */
export function fenceDiff(text: string, isGrowing = false): string {
  return BEGINNING.test(text) && text.split('\n').slice(0, isGrowing ? -1 : undefined).every(line => LINE.test(line))
    ? `\`\`\`\`diff\n${text.trim()}\n\`\`\`\``
    : text
}
