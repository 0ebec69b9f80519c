import type { StoredChunk } from './chunkSource.ts'

/** More than the three lines that show it hold. A whole document may be a book. */
const LENGTH = 1000
/** Much of a web page is markup. */
const LENGTH_WITH_TAGS = 8 * LENGTH

/** The beginning of what was found, without the names of a table's columns, which stand above each of its passages. Of a web page the words alone: one that was cut may begin amid a tag. */
export function previewOfPassage({ chunkText = '', metadata }: StoredChunk): string {
  const text = chunkText.replace(/^(?:.*\n){1,2}…\n/, '')
  if (!/\.x?html?$/i.test(String(metadata?.documentMetadata?.fileName ?? '')))
    return text.slice(0, LENGTH)
  const { body } = new DOMParser().parseFromString(text.slice(0, LENGTH_WITH_TAGS).replace(/^[^<>]*>/, '').replaceAll('<', ' <'), 'text/html')
  body.querySelectorAll('script, style').forEach(element => element.remove())
  return (body.textContent ?? '').replace(/\s+/g, ' ').trim().slice(0, LENGTH) || text.slice(0, LENGTH)
}
