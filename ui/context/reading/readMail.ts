import { createFileDataFilter } from './createFileDataFilter.ts'
import { MAIL_HEAD_LENGTH } from './fileKind.ts'
import { decodeText } from './readPlainText.ts'

/** In a file of many mails each begins with such a line: "From ann@a.org Fri Dec 25 13:52:10 2026". Patches have a hash there, which counts. */
const PARTING = String.raw`From (?![\da-f]{40} ).* [A-Z][a-z]{2} +\d+ \d\d:\d\d:\d\d.*`
const PARTING_LINE = new RegExp(String.raw`^${PARTING}\r?\n(?=[\w-]+:)`, 'gm')
/** Its lines up to the first empty one, each with those that go on with it. */
const HEAD = new RegExp(String.raw`^(?:${PARTING}\r?\n)?(?:[\w-]+:.*(?:\r?\n[\t ].*)*\r?\n)+(?:\r?\n|$)`)
/** What it says of the way that the mail was packed. Without it the text is known to be read already. */
const ABOUT_PACKING = /^(?:From .*|(?:MIME-Version|Content-[\w-]+):.*(?:\r?\n[\t ].*)*)\r?\n/gim

/** One character for each byte, so that places in the text are places in the bytes. */
const plainly = (bytes: Uint8Array) => new TextDecoder('latin1').decode(bytes)

const headLengthOf = (bytes: Uint8Array) => HEAD.exec(plainly(bytes.subarray(0, MAIL_HEAD_LENGTH)))?.[0].length ?? 0
const headOf = (bytes: Uint8Array) => decodeText(bytes.subarray(0, headLengthOf(bytes)))

export const isMail = (bytes: Uint8Array): boolean => /^(?:MIME-Version:|From )/im.test(headOf(bytes))

const valueOf = (head: string, line: string) => new RegExp(`^${line}:(.*(?:\\r?\\n[\\t ].*)*)`, 'im').exec(head)?.[1]?.trim() ?? ''

function decodeIn(charset: string, bytes: Uint8Array): string {
  try {
    return new TextDecoder(charset).decode(bytes)
  }
  catch {
    // Not named, or by a name that nobody knows.
    return decodeText(bytes)
  }
}

/** Mails travel as if there were no more than plain letters. */
function unpackBytes(encoding: string, bytes: Uint8Array): Uint8Array {
  if (/^base64/i.test(encoding)) {
    try {
      return Uint8Array.fromBase64(plainly(bytes).replace(/[^A-Z\d+/]/gi, ''))
    }
    catch {
      return bytes
    }
  }
  if (!/^quoted-printable/i.test(encoding))
    return bytes
  const text = plainly(bytes).replace(/=[\t ]*\r?\n/g, '').replace(/=([\dA-F]{2})/gi, (_, code: string) => String.fromCharCode(Number.parseInt(code, 16)))
  return Uint8Array.from(text, letter => letter.charCodeAt(0))
}

/** "; charset=utf-8". Long and foreign ones come in pieces: "; filename*0*=UTF-8''Gr%C3%BC; filename*1=n.txt" */
function detailOf(value: string, name: string): string {
  const found = Array.from(value.matchAll(new RegExp(`;\\s*${name}(\\*[\\d*]*)?\\s*=\\s*(?:"([^"]*)"|([^\\s;]+))`, 'gi')), ([, mark, quoted, plain]) => ({ mark, text: quoted ?? plain! }))
  const pieces = found.filter(({ mark }) => mark)
  if (pieces.length === 0)
    return found[0]?.text ?? ''
  const whole = pieces.map(({ mark, text }) => mark!.endsWith('*') ? text : encodeURIComponent(text)).join('')
  const [, charset = '', letters = whole] = /^([\w-]*)'[\w-]*'(.*)$/.exec(whole) ?? []
  return decodeIn(charset, unpackBytes('quoted-printable', new TextEncoder().encode(letters.replaceAll('%', '='))))
}

function decodeWord(charset: string, kind: string, word: string): string {
  const isBase64 = kind.toUpperCase() === 'B'
  return decodeIn(charset, unpackBytes(isBase64 ? 'base64' : 'quoted-printable', new TextEncoder().encode(isBase64 ? word : word.replaceAll('_', ' '))))
}

/** "=?utf-8?Q?Gr=C3=BC=C3=9Fe?=" */
const decodeWords = (head: string) => head.replace(/\?=\s+=\?/g, '?==?').replace(/=\?([\w-]+)\?([BQ])\?([^?]*)\?=/gi, (_, ...word: [string, string, string]) => decodeWord(...word))

interface Mail {
  text: string
  /** What came along, by names that may be alike. */
  files: [name: string, bytes: Uint8Array][]
}

interface MailPart extends Pick<Mail, 'files'> {
  /** None of them blank. */
  texts: { text: string, isHtml: boolean }[]
}

function readPart(bytes: Uint8Array): MailPart {
  const head = headOf(bytes)
  const [type, disposition] = [valueOf(head, 'Content-Type'), valueOf(head, 'Content-Disposition')]
  const body = bytes.subarray(headLengthOf(bytes))
  const boundary = /^multipart\//i.test(type) && detailOf(type, 'boundary')
  const marks = boundary ? [...plainly(body).matchAll(new RegExp(`^--${RegExp.escape(boundary)}(--)?[\\t ]*(?:\\r?\\n|$)`, 'gm'))] : []
  if (marks.length > 0) {
    const parts = marks.flatMap(({ index, 0: mark, 1: isLast }, number) => isLast ? [] : readPart(body.subarray(index + mark.length, marks[number + 1]?.index)))
    // Of several forms of one text the plainest comes first.
    const told = /^multipart\/alternative/i.test(type) ? parts.filter(({ texts }) => texts.length > 0).slice(0, 1) : parts
    return { texts: told.flatMap(({ texts }) => texts), files: parts.flatMap(({ files }) => files) }
  }
  const content = unpackBytes(valueOf(head, 'Content-Transfer-Encoding'), body)
  const name = decodeWords(detailOf(disposition, 'filename') || detailOf(type, 'name'))
  if (name || (type && !/^(?:text|multipart)\//i.test(type)))
    return { texts: [], files: [[name || type.split(';')[0]!, content]] }
  const text = decodeIn(detailOf(type, 'charset'), content).trim()
  return { texts: text ? [{ text, isHtml: /^text\/html/i.test(type) }] : [], files: [] }
}

/** Between two cells of a row. */
const CELL_BORDER = /(?:<\/p>\s*)?<\/t[dh]>\s*<t[dh]\b[^>]*>(?:\s*<p\b[^>]*>)?/gi
const TABLE_PART = /<(\/?)(?:table|thead|tbody|tfoot|tr|t[dh])\b[^>]*>/gi

/** Most of the markup is about looks: tables hold whole mails, and notes are for single mail programs. */
async function readHtml(html: string): Promise<string> {
  const { convertHtmlToMarkdown } = await import('#ui/chat/render/htmlToMarkdown.ts')
  const flowing = html.replace(/<!--[\s\S]*?-->/g, '').replace(CELL_BORDER, ' | ').replace(TABLE_PART, '<$1div>')
  return convertHtmlToMarkdown(flowing).trim()
}

/** A mail with its head, and apart from it the files that came along. */
async function readOne(bytes: Uint8Array): Promise<Mail> {
  const { texts, files } = readPart(bytes)
  const told = await Promise.all(texts.map(({ text, isHtml }) => isHtml ? readHtml(text) : text))
  return { text: createFileDataFilter()(`${decodeWords(headOf(bytes).replace(ABOUT_PACKING, ''))}${told.join('\n\n')}`), files }
}

/** Of a file with one mail, or with many. */
export async function* readMails(bytes: Uint8Array): AsyncGenerator<Mail> {
  const begins = plainly(bytes.subarray(0, 5)) === 'From ' ? Array.from(plainly(bytes).matchAll(PARTING_LINE), ({ index }) => index) : [0]
  for (const [number, begin] of begins.entries())
    yield await readOne(bytes.subarray(begin, begins[number + 1]))
}
