import { analyse } from 'chardet'
import { createTextDecoder } from './textDecoder.ts'

/** Of letters that take two or four bytes each, seen without a mark before them. */
const PLAIN_LETTERS = /^[\t\n\r\x20-\x7E\xA0-\xFF]{8,}$/

/** The encoding of which the beginning leaves no doubt. */
export function markedEncoding(bytes: Uint8Array): string | undefined {
  const [first, second, third, fourth] = bytes
  if (first === 0xFF && second === 0xFE)
    return third === 0 && fourth === 0 ? 'utf-32le' : 'utf-16le'
  if (first === 0 && second === 0 && third === 0xFE && fourth === 0xFF)
    return 'utf-32be'
  if (first === 0xFE && second === 0xFF)
    return 'utf-16be'
  // Old Japanese mails switch to their letters by this sign.
  if (new TextDecoder('latin1').decode(bytes.subarray(0, 8000)).includes('\x1B$B'))
    return 'iso-2022-jp'
  return ['utf-16le', 'utf-16be', 'utf-32le', 'utf-32be'].find(encoding => PLAIN_LETTERS.test(createTextDecoder(encoding).decode(bytes.subarray(0, 64))))
}

export function isUtf8(bytes: Uint8Array): boolean {
  try {
    // The last character of a part may be cut.
    new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true })
    return true
  }
  catch {
    return false
  }
}

const SAMPLE = 64 * 1024
/** A long text may have no more than plain letters at its beginning, which tell nothing: then from the last one before the others on. */
function takeSample(bytes: Uint8Array): Uint8Array {
  const first = bytes.findIndex(byte => byte > 0x7F)
  const begin = first < SAMPLE ? 0 : first - 1
  return bytes.subarray(begin, begin + SAMPLE)
}

/** With a few damaged characters. In another encoding hardly one would come out whole. */
function isDamagedUtf8(bytes: Uint8Array): boolean {
  const characters = new TextDecoder().decode(takeSample(bytes)).match(/[^\0-\x7F]/g) ?? []
  return characters.filter(character => character === '\uFFFD').length < characters.length / 10
}

const FOREIGN = ['Shift_JIS', 'EUC-JP', 'GB18030', 'Big5', 'EUC-KR', 'windows-1251', 'KOI8-R', 'ISO-8859-5', 'ISO-8859-7']
/** Their letters look like those of Western Europe, so they are believed only when they fit much better. */
const NEIGHBOURS: Record<string, string> = { 'windows-1250': 'windows-1250', 'ISO-8859-2': 'windows-1250', 'windows-1254': 'windows-1254', 'ISO-8859-9': 'windows-1254' }
const WESTERN = ['windows-1252', 'ISO-8859-1']
const SURE = 50
const LIKELY = 25
const LEAD = 10
/** Of a text with hardly a plain letter, which is none of Western Europe. */
const LIKELY_FOREIGN = 12

/** What business tables hold beyond plain letters: kana, kanji, wide forms, the narrow kana of readings, and signs such as "℃", "→" and "㈱". */
const JAPANESE = /^[\0-\x7F\xA7-\xF7\u2010-\u266F\u3000-\u33FF\u4E00-\u9FFF\uF900-\uFAFF\uFF01-\uFFE5]*$/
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

const UMLAUTS_OF_DOS = /[a-z][\x81\x82\x84\x94](?=[a-z])/g
/** Umlauts, apostrophes, quotes and dashes of Windows, and letters of two bytes. */
const LETTERS_OF_OTHERS = /[a-z][\x92\xC0-\xE0\xE2-\xFF](?=[a-z])|\s[\x93\x96\x97]|[\x80-\xFF]{2}/g

/** Within words it has bytes that are quotation marks to Windows. */
function isDos(sample: Uint8Array): boolean {
  const text = Array.from(sample, byte => String.fromCharCode(byte)).join('')
  const count = (letters: RegExp) => text.match(letters)?.length ?? 0
  return count(UMLAUTS_OF_DOS) > count(LETTERS_OF_OTHERS)
}

/** Old encodings look alike in short texts, so one of another script is believed only when it is sure, or when hardly a plain letter is there. */
function oldEncodingOf(bytes: Uint8Array): string {
  const sample = takeSample(bytes)
  const letters = sample.filter(byte => byte >= 0x80 || ((byte | 0x20) >= 0x61 && (byte | 0x20) <= 0x7A))
  const foreign = letters.filter(byte => byte >= 0x80)
  const isForeign = foreign.length > letters.length / 2
  const beginnings = foreign.filter(byte => byte > 0x80 && byte < 0xA0)
  if (isForeign && beginnings.length > foreign.length * SHARE_OF_BEGINNINGS && isShiftJis(sample, sample.length < bytes.length))
    return 'Shift_JIS'
  if (!isForeign && isDos(sample))
    return 'ibm437'
  const guesses = analyse(sample)
  const likeliest = guesses.find(({ name }) => FOREIGN.includes(name))
  if (likeliest && (isForeign ? likeliest.confidence >= LIKELY_FOREIGN : likeliest === guesses[0] && likeliest.confidence >= SURE))
    return likeliest.name
  const western = guesses.find(({ name }) => WESTERN.includes(name))?.confidence ?? 0
  return (guesses[0] && guesses[0].confidence >= Math.max(LIKELY, western + LEAD) && NEIGHBOURS[guesses[0].name]) || 'windows-1252'
}

/** Reads what is written like these bytes. A part of a text will do that has letters beyond the plain ones. */
export const decoderFor = (bytes: Uint8Array): Pick<TextDecoder, 'decode'> => createTextDecoder(markedEncoding(bytes) ?? (isUtf8(bytes) || isDamagedUtf8(bytes) ? 'utf-8' : oldEncodingOf(bytes)))
