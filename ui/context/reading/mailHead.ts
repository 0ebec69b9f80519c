import { MAIL_HEAD_LENGTH } from './fileKind.ts'

/** In a file of many mails each begins with such a line: "From ann@a.org Fri Dec 25 13:52:10 2026". Patches have a hash there, which counts. */
const PARTING = String.raw`From (?![\da-f]{40} ).* [A-Z][a-z]{2} +\d+ \d\d:\d\d:\d\d.*`
const PARTING_LINE = new RegExp(String.raw`^${PARTING}\r?\n(?=[\w-]+:)`, 'gm')
/** A mail's lines up to the first empty one, with their continuation lines. */
const HEAD = new RegExp(String.raw`^(?:${PARTING}\r?\n)?(?:[\w-]+:.*(?:\r?\n[\t ].*)*\r?\n)+(?:\r?\n|$)`)

/** One character for each byte, so that places in the text are places in the bytes. */
const plainly = (bytes: Uint8Array) => new TextDecoder('latin1').decode(bytes)
const findHead = (bytes: Uint8Array) => HEAD.exec(plainly(bytes.subarray(0, MAIL_HEAD_LENGTH)))?.[0] ?? ''

export const headOfMail = (bytes: Uint8Array): Uint8Array => bytes.subarray(0, findHead(bytes).length)

export const isMail = (bytes: Uint8Array): boolean => /^(?:MIME-Version:|From )/im.test(findHead(bytes))

/** Whether a web page was saved as one file, which has the form of a mail: a page names its place, the text of a mail does not. */
export const isSavedPage = (bytes: Uint8Array): boolean => /^Content-Location:(?:.+\r?\n)+\r?\n\s*</im.test(plainly(bytes.subarray(0, MAIL_HEAD_LENGTH)))

/** The mails of a file that has one, or many. */
export function splitMails(bytes: Uint8Array): Uint8Array[] {
  const begins = plainly(bytes.subarray(0, 5)) === 'From ' ? Array.from(plainly(bytes).matchAll(PARTING_LINE), ({ index }) => index) : [0]
  return begins.map((begin, number) => bytes.subarray(begin, begins[number + 1]))
}
