import type { MessageTree } from '#ui/core/i18n/baseCatalogue.ts'

/** The same keys without their texts, for a translator to fill in. */
export function emptyTemplate(messages: MessageTree): MessageTree {
  return Object.fromEntries(Object.entries(messages).map(([key, value]) =>
    [key, Array.isArray(value) ? value.map(() => '') : typeof value === 'string' ? '' : emptyTemplate(value)]))
}

/** Any other JSON may share a word or two with the program's texts. */
export function isTranslation(messages: MessageTree, base: MessageTree): boolean {
  const keys = Object.keys(messages)
  return keys.filter(key => typeof messages[key] === typeof base[key]).length * 2 > keys.length
}

/** What a translator has filled in so far; the program's own texts serve for the rest. */
export function filledTexts(messages: MessageTree): MessageTree {
  const isFilled = (value: MessageTree[string]) => Array.isArray(value) ? value.every(text => text !== '') : value !== ''
  return Object.fromEntries(Object.entries(messages).filter(([, value]) => isFilled(value)).map(([key, value]) =>
    [key, typeof value === 'object' && !Array.isArray(value) ? filledTexts(value) : value]))
}
