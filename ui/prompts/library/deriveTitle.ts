const LONGEST_TITLE = 40

/** The beginning of a text's first line. */
export const deriveTitle = (text: string): string => [...text.trim().split('\n')[0]!].slice(0, LONGEST_TITLE).join('')
