/** Texts by dotted key: a tree whose leaves are texts, or lists of them. */
export interface MessageTree { [key: string]: string | string[] | MessageTree }

const files = import.meta.glob<MessageTree>('../../../locales/en-US/*.json', { import: 'default', eager: true })

/** Every file is a section of its own, except `words.json`, whose texts stand at the top level. */
export const baseCatalogue: MessageTree = Object.fromEntries(Object.entries(files).flatMap(([path, messages]) => {
  const name = path.slice(path.lastIndexOf('/') + 1, -'.json'.length)
  return name === 'words' ? Object.entries(messages) : [[name, messages]]
}))
