import type { MessageTree } from './baseCatalogue.ts'
import words from '#locales/en-US/words.json'

const sections = import.meta.glob<MessageTree>(['../../../locales/en-US/*.json', '!**/words.json'], { import: 'default', eager: true })

/** All English texts. Every file is a section of its own, except `words.json`, whose texts stand at the top level. */
export const wholeCatalogue: MessageTree = {
  ...words,
  ...Object.fromEntries(Object.entries(sections).map(([path, texts]) => [path.slice(path.lastIndexOf('/') + 1, -'.json'.length), texts])),
}
