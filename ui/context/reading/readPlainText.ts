import { analyse } from 'chardet'
import { createFileDataFilter } from './createFileDataFilter.ts'
import { UnreadableFile } from './unreadableFile.ts'

const HEAD = 8000

const markedEncoding = ([first, second]: Uint8Array) => first === 0xFF && second === 0xFE ? 'utf-16le' : first === 0xFE && second === 0xFF ? 'utf-16be' : undefined

function isUtf8(bytes: Uint8Array): boolean {
  try {
    // The last character of a part may be cut.
    new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true })
    return true
  }
  catch {
    return false
  }
}

const FOREIGN = ['Shift_JIS', 'EUC-JP', 'GB18030', 'Big5', 'EUC-KR', 'windows-1251', 'KOI8-R', 'ISO-8859-5', 'ISO-8859-7']
const SAMPLE = 64 * 1024
const SURE = 50
const LIKELY = 25

/** What business tables hold beyond plain letters: kana, kanji, wide forms, and the narrow kana of readings. */
const JAPANESE = /^[\0-\x7F\u3000-\u30FF\u4E00-\u9FFF\uFF01-\uFF9F]*$/
/** Most Japanese letters begin with a byte that is rare in other encodings. */
const SHARE_OF_BEGINNINGS = 0.2

/** The detector needs more than a few rows to be sure of Japanese. */
function isShiftJis(sample: Uint8Array, isCut: boolean): boolean {
  try {
    return JAPANESE.test(new TextDecoder('shift_jis', { fatal: true }).decode(sample, { stream: isCut }))
  }
  catch {
    return false
  }
}

/** Old encodings look alike in short texts, so one of another script is believed only when it is sure, or when hardly a plain letter is there. */
function oldEncodingOf(bytes: Uint8Array): string {
  const sample = bytes.subarray(0, SAMPLE)
  const letters = sample.filter(byte => byte >= 0x80 || ((byte | 0x20) >= 0x61 && (byte | 0x20) <= 0x7A))
  const foreign = letters.filter(byte => byte >= 0x80)
  const isForeign = foreign.length > letters.length / 2
  const beginnings = foreign.filter(byte => byte > 0x80 && byte < 0xA0)
  if (isForeign && beginnings.length > foreign.length * SHARE_OF_BEGINNINGS && isShiftJis(sample, sample.length < bytes.length))
    return 'Shift_JIS'
  const [guess] = analyse(sample)
  if (!guess || !FOREIGN.includes(guess.name))
    return 'windows-1252'
  return guess.confidence >= SURE || (isForeign && guess.confidence >= LIKELY) ? guess.name : 'windows-1252'
}

/** How a text is written. A part will do that has letters beyond the plain ones. */
export const encodingOf = (bytes: Uint8Array): string => markedEncoding(bytes) ?? (isUtf8(bytes) ? 'utf-8' : oldEncodingOf(bytes))

/** Text in whatever way it was written: many spreadsheets still export their tables in the encoding of old Windows. */
export function decodeText(bytes: Uint8Array): string {
  if (!markedEncoding(bytes) && bytes.subarray(0, HEAD).includes(0))
    throw new UnreadableFile('unknownFormat')
  return createFileDataFilter()(new TextDecoder(encodingOf(bytes)).decode(bytes))
}

/** Its bytes are the text already. */
export const isPlainUtf8 = (bytes: Uint8Array): boolean => !markedEncoding(bytes) && !bytes.subarray(0, HEAD).includes(0) && isUtf8(bytes)
