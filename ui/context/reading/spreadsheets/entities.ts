const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', apos: '\'' }

/** The text that markup such as "P&amp;L" stands for. */
export function decodeEntities(text: string): string {
  return text.replace(
    /&(?:#(\d{1,6}|x[\dA-F]{1,5})|(\w+));/gi,
    (written, code?: string, sign?: string) => code ? String.fromCodePoint(Number(`0${code}`)) : ENTITIES[sign!] ?? written,
  )
}

/** Writes picture signs and rare letters as themselves: of the number in "&#128308;" the spreadsheet package keeps 16 bits. */
export const decodeRareLetters = (markup: string): string => markup.replace(/&#(?:[1-9]\d{5}|x[1-9A-F][\dA-F]{4});/gi, decodeEntities)
