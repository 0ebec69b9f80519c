import type { ReadingOptions } from './documentReader.ts'
import PostalMime, { decodeWords } from 'postal-mime'
import { headOfMail, isSavedPage, splitMails } from './mailHead.ts'
import { decodeText } from './readPlainText.ts'
import { createFileDataFilter } from './shortening/createFileDataFilter.ts'
import { UnreadableFile } from './unreadableFile.ts'

/** Lines of a head about how the mail was encoded, and signatures and marks of mail servers, which are longer than most mails. */
const ABOUT_PACKING = /^(?:From .*|(?:MIME-Version|Thread-Index|(?:Content|ARC|DKIM|DomainKey|X-MS|X-Microsoft|X-Forefront|X-Exchange|X-Google|X-Gm)-[\w-]+):.*(?:\r?\n[\t ].*)*)\r?\n/gim

/** The markup between two cells of a row. */
const CELL_BORDER = /(?:<\/p>\s*)?<\/t[dh]>\s*<t[dh]\b[^<>]*>(?:\s*<p\b[^<>]*>)?/gi
const STRUCK_BY_STYLE = /<(span|font)\s[^<>]*line-through[^<>]*>([^<]*)<\/\1\s*>/gi
/** Comments, and the notes with which Outlook surrounds the number of each item: "<![if !supportLists]>". */
const NOTES = /<!--(?:[\s\S]*?-->|[\s\S]*)|<!\[[^>]*>/g
const TABLE_PART = /<(\/?)(?:table|thead|tbody|tfoot|tr|t[dh])\b[^<>]*>/gi

/** Most of the markup of a mail is about looks: tables hold whole mails, and notes are for single mail programs. The tables of a saved page hold values. */
async function readHtml(html: string, isPage = false): Promise<string> {
  const { convertHtmlToText } = await import('#ui/chat/render/htmlToMarkdown.ts')
  const shown = html.replace(NOTES, '').replace(STRUCK_BY_STYLE, '<s>$2</s>')
  return convertHtmlToText(isPage ? shown : shown.replace(CELL_BORDER, ' | ').replace(TABLE_PART, '<$1div>')).trim()
}

const UNSEEN = /<!--(?:[\s\S]*?-->|[\s\S]*)|<(style|script|title)\b(?:[\s\S]*?<\/\1\s*>|[\s\S]*)|<[^<>]*>|&nbsp;/gi
/** Without words that have an entity: "f&uuml;r" stands as "für" in the plain text. */
const seenIn = (html: string) => html.replace(UNSEEN, ' ').replace(/\S+/g, word => /&#?\w+;/.test(word) ? '' : word)

/** In capitals, as many plain texts have their headings: "GROSS" is "Groß". */
const wordsIn = (text: string) => new Set(text.toUpperCase().match(/\p{L}{2,}|\d+/gu))

/** Whether most of the words are new to one who knows those that were told, and more than these. */
const isFuller = (shown: Set<string>, told: Set<string>) => shown.size > told.size && shown.difference(told).size > shown.size / 2

/** Words that are struck, also by their style alone. */
const STRUCK_WORDS = /<(?:(?:s|strike|del)\b[^<>]*|(?:span|font)\s[^<>]*line-through[^<>]*)>\s*(?:<\w[^<>]*>\s*)*[^\s<]/i
/** Cells with more words are columns of a newsletter, and a few rows tell. */
const [MOST_WORDS, MOST_ROWS] = [10, 30]

/** Whether the plain text hides what is struck, or where the values of a table belong: Outlook writes each cell on a line of its own. */
function losesLooks(plain: string, html: string): boolean {
  const lines = plain.split('\n').map(wordsIn)
  const rows = html.split(/<\/tr\s*>/i).map(row => row.split(/<t[dh]\b[^<>]*>/i).slice(1).map(cell => wordsIn(seenIn(cell))).filter(({ size }) => size > 0))
  const values = rows.filter(cells => cells.length > 1 && cells.every(({ size }) => size <= MOST_WORDS)).slice(0, MOST_ROWS)
  const isTogether = (cells: Set<string>[]) => lines.some(line => cells.every(cell => cell.isSubsetOf(line)))
  // As in "Price: 12".
  const isNamed = (cell: Set<string>) => {
    const found = lines.filter(line => cell.isSubsetOf(line))
    return found.length > 0 && found.every(({ size }) => size > cell.size)
  }
  return values.filter(cells => !isTogether(cells) && !cells.every(isNamed)).length > 1 || STRUCK_WORDS.test(html)
}

/** Addresses of links that count their readers, and what Outlook and Gmail write into the plain text alone. */
const PLAIN_ALONE = /(?<=:\/\/[^\s/]+\/)\S+|<mailto:|\[image:/gi

/** Many newsletters and forms say in their plain text only that one needs another mail program. In others the plain text is the mail, and the markup a picture above an imprint: then both are read. */
async function readFuller(plain: string, html: string): Promise<string> {
  const told = wordsIn(plain.replace(PLAIN_ALONE, ' '))
  const isLossy = losesLooks(plain, html)
  if (!isLossy && !isFuller(wordsIn(seenIn(html)), told))
    return plain
  try {
    const text = await readHtml(html)
    const shown = wordsIn(text)
    if (!isLossy && !isFuller(shown, told))
      return plain
    return told.isSubsetOf(shown) ? text : `${plain}\n\n${text}`
  }
  catch {
    // Markup that is nested thousands deep cannot be read.
    return plain
  }
}

/** Mails sent by scripts name ASCII, whatever they contain. */
const PLAIN_LETTERS = /;\s*charset=["']?(?:us-ascii|ansi_x3\.4-1968)["']?/gi

/** A mail that names no encoding for its non-ASCII letters is written anew as UTF-8. Old Japanese mails have such letters behind an escape. */
async function nameEncoding(mail: Uint8Array): Promise<Uint8Array> {
  if (!mail.some(byte => byte > 0x7F || byte === 0x1B) || /charset|:\s*binary/i.test(new TextDecoder('latin1').decode(mail).replace(PLAIN_LETTERS, '')))
    return mail
  // Loaded only when needed: the tables of old encodings are large.
  const { decoderFor } = await import('#shared/web/encodingOf.ts')
  return new TextEncoder().encode(decoderFor(mail).decode(mail).replace(PLAIN_LETTERS, ''))
}

/** Signatures, and how a web page looks that was saved as one file. */
const NEEDLESS = /^(?:text\/css|application\/(?:(?:x-)?pkcs7|pgp)-signature)$/i

interface Mail {
  text: string
  /** The attached files. Several may have the same name. */
  files: [name: string, bytes: Uint8Array][]
}

/** A mail with its head, and apart from it the attached files. */
async function readOne(mail: Uint8Array): Promise<Mail> {
  const bytes = await nameEncoding(mail)
  const { text, html, attachments } = await PostalMime.parse(bytes, { forceRfc822Attachments: true })
  const head = headOfMail(bytes)
  // Programs that remove the parts of a mail may leave a text outside of any part.
  const isBare = !text && !html && attachments.length === 0
  const plain = (isBare ? await decodeText(bytes.subarray(head.length)) : text)?.trim()
  const told = !html ? plain ?? '' : plain ? await readFuller(plain, html) : await readHtml(html, isSavedPage(bytes))
  const files = attachments.filter(({ mimeType }) => !NEEDLESS.test(mimeType))
  return {
    text: createFileDataFilter()(`${decodeWords((await decodeText(head)).replace(ABOUT_PACKING, ''))}${told}`),
    files: files.map(({ filename, mimeType, content }) => [filename || mimeType, new Uint8Array(content as ArrayBuffer)]),
  }
}

/** Reads a file with one mail, or with many. */
export async function* readMails(bytes: Uint8Array, onProgress?: ReadingOptions['onProgress']): AsyncGenerator<Mail> {
  const mails = splitMails(bytes)
  for (const [index, mail] of mails.entries()) {
    // Browsers take a second for some hundred mails, and a reading that is silent for long is given up.
    if (index > 0)
      onProgress?.({ done: index, total: mails.length })
    try {
      yield await readOne(mail)
    }
    catch (error) {
      // Parts or markup that are nested thousands deep cannot be read.
      if (mails.length === 1)
        throw new UnreadableFile('damaged', { cause: error })
      // A damaged mail is only named, and the others are still read.
      yield { text: '', files: [[`Mail ${index + 1}`, mail]] }
    }
  }
}
