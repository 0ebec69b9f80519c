/** Stars between blanks, as in "2 * 3", which stay. Signs that only dress words, the rules and edges of tables, and the targets of links. */
const MARKS = /(?<=\S)( \*+ )(?=\S)|^ {0,3}#{1,6} |[*`]{1,3}|~~|^[ |:-]+$|^ *\||\| *$|!?\[([^\]]*)\]\([^)]*\)/gm

/** A piece of a message on one line, as one would read it out. */
export const excerptOfMarkdown = (markdown: string): string => markdown.replace(MARKS, '$1$2').replace(/\s+/g, ' ').trim()
