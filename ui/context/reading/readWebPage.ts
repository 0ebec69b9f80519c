import { decodePage } from '#shared/web/decodePage.ts'
import { convertHtmlToText } from '#ui/chat/render/htmlToMarkdown.ts'
import { decodeText } from './readPlainText.ts'
import { createFileDataFilter } from './shortening/createFileDataFilter.ts'

/** Comments, notes of Word such as "<![endif]>", scripts and styles. As in browsers, one that is never closed takes all the rest. */
const UNSEEN = /<!--(?:[\s\S]*?-->|[\s\S]*)|<!\[[^>]*>|<(script|style)\b(?:[\s\S]*?<\/\1\b[^>]*>|[\s\S]*)/gi
/** The readings of Japanese words stand between their letters: a search would not find the words. */
const READINGS = /<r[tp](?:\s[^<>]*)?>[^<]*/gi
/** A page with more takes minutes, and other files wait. */
const MOST_LETTERS = 3_000_000
/** A page with fewer letters and figures is drawn by its program: what it says is in its source. */
const FEWEST_LETTERS = 100

/** What a reader sees of a saved page; its source where that cannot be told. */
export async function readWebPage(bytes: Uint8Array): Promise<string> {
  const page = createFileDataFilter()(await decodePage(bytes, '')).replace(UNSEEN, '').replace(READINGS, '')
  const text = page.length > MOST_LETTERS ? '' : convertHtmlToText(page)
  return (text.match(/[\p{L}\p{N}]/gu)?.length ?? 0) < FEWEST_LETTERS ? decodeText(bytes) : text
}
