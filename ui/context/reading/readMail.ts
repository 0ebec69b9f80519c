import type { ReadingOptions } from './documentReader.ts'
import PostalMime, { decodeWords } from 'postal-mime'
import { createFileDataFilter } from './createFileDataFilter.ts'
import { headOfMail, splitMails } from './mailHead.ts'
import { decodeText } from './readPlainText.ts'
import { UnreadableFile } from './unreadableFile.ts'

/** What a head says of the way that the mail was packed. Without it the text is known to be read already. */
const ABOUT_PACKING = /^(?:From .*|(?:MIME-Version|Content-[\w-]+):.*(?:\r?\n[\t ].*)*)\r?\n/gim

/** Between two cells of a row. */
const CELL_BORDER = /(?:<\/p>\s*)?<\/t[dh]>\s*<t[dh]\b[^<>]*>(?:\s*<p\b[^<>]*>)?/gi
const TABLE_PART = /<(\/?)(?:table|thead|tbody|tfoot|tr|t[dh])\b[^<>]*>/gi

/** Most of the markup is about looks: tables hold whole mails, and notes are for single mail programs. */
async function readHtml(html: string): Promise<string> {
  const { convertHtmlToMarkdown } = await import('#ui/chat/render/htmlToMarkdown.ts')
  const flowing = html.replace(/<!--(?:[\s\S]*?-->|[\s\S]*)/g, '').replace(CELL_BORDER, ' | ').replace(TABLE_PART, '<$1div>')
  return convertHtmlToMarkdown(flowing).trim()
}

/** Scripts call their letters plain, or nothing, whatever they write. */
const PLAIN_LETTERS = /;\s*charset=["']?(?:us-ascii|ansi_x3\.4-1968)["']?/gi

/** A mail that names no encoding for its other letters is written anew as UTF-8. Old Japanese ones have theirs behind an escape. */
async function nameEncoding(mail: Uint8Array): Promise<Uint8Array> {
  if (!mail.some(byte => byte > 0x7F || byte === 0x1B) || /charset|:\s*binary/i.test(new TextDecoder('latin1').decode(mail).replace(PLAIN_LETTERS, '')))
    return mail
  // What it knows of old encodings is large.
  const { decoderFor } = await import('#shared/web/encodingOf.ts')
  return new TextEncoder().encode(decoderFor(mail).decode(mail).replace(PLAIN_LETTERS, ''))
}

interface Mail {
  text: string
  /** What came along, by names that may be alike. */
  files: [name: string, bytes: Uint8Array][]
}

/** A mail with its head, and apart from it the files that came along. */
async function readOne(mail: Uint8Array): Promise<Mail> {
  const bytes = await nameEncoding(mail)
  const { text, html, attachments } = await PostalMime.parse(bytes, { forceRfc822Attachments: true })
  const head = headOfMail(bytes)
  // Whoever takes the parts out of a mail may leave a text that is none of them.
  const isBare = !text && !html && attachments.length === 0
  const told = (isBare ? await decodeText(bytes.subarray(head.length)) : text)?.trim() || (html ? await readHtml(html) : '')
  // Web pages that were saved as one file bring along how they look.
  const files = attachments.filter(({ mimeType }) => mimeType !== 'text/css')
  return {
    text: createFileDataFilter()(`${decodeWords((await decodeText(head)).replace(ABOUT_PACKING, ''))}${told}`),
    files: files.map(({ filename, mimeType, content }) => [filename || mimeType, new Uint8Array(content as ArrayBuffer)]),
  }
}

/** Of a file with one mail, or with many. */
export async function* readMails(bytes: Uint8Array, onProgress?: ReadingOptions['onProgress']): AsyncGenerator<Mail> {
  const mails = splitMails(bytes)
  for (const [index, mail] of mails.entries()) {
    // Browsers take a second for some hundred mails, and what says nothing for long is given up.
    if (index > 0)
      onProgress?.({ done: index, total: mails.length })
    try {
      yield await readOne(mail)
    }
    catch (error) {
      // Its parts or its markup may lie thousands deep in each other.
      if (mails.length === 1)
        throw new UnreadableFile('damaged', { cause: error })
      // A damaged one is named, and takes no others along.
      yield { text: '', files: [[`Mail ${index + 1}`, mail]] }
    }
  }
}
