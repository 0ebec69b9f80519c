import words from '#locales/en-US/words.json'

/** Texts by dotted key: a tree whose leaves are texts, or lists of them. */
export interface MessageTree { [key: string]: string | string[] | MessageTree }

/** The English texts that the loaded files name: the build lets each bring its own (`scripts/textsWithFiles.ts`). */
export const baseCatalogue: MessageTree = { ...words }

export function addTexts(texts: MessageTree, section = baseCatalogue): void {
  for (const [name, text] of Object.entries(texts)) {
    if (typeof text === 'object' && !Array.isArray(text))
      addTexts(text, (section[name] ??= {}) as MessageTree)
    else
      section[name] = text
  }
}
