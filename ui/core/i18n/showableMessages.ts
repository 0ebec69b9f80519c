import type { MessageTree } from './baseCatalogue.ts'
import { i18n } from './i18n.ts'

/** Reading a text is the one way to find out; `rt` reads it without a key. */
function canBeShown(text: string): boolean {
  try {
    i18n.global.rt(text)
    return true
  }
  catch {
    return false
  }
}

/** A translation without its broken texts, such as one with an open brace: drawing them would fail. The base language serves instead. */
export function showableMessages(messages: MessageTree): MessageTree {
  return Object.fromEntries(Object.entries(messages)
    .filter(([, value]) => typeof value !== 'string' || canBeShown(value))
    .map(([key, value]) => [key, typeof value === 'string' || Array.isArray(value) ? value : showableMessages(value)]))
}
