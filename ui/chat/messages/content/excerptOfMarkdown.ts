/** Signs that only dress words, the rules and edges of tables, and the targets of links. */
const MARKS = /^ {0,3}#{1,6} |[*`]{1,3}|~~|^[ |:-]+$|^ *\||\| *$|!?\[([^\]]*)\]\([^)]*\)/gm

/** A piece of a message on one line, as one would read it out. */
export const excerptOfMarkdown = (markdown: string): string => markdown.replace(MARKS, '$1').replace(/\s+/g, ' ').trim()
