import { chardet } from 'jschardet'
import { createTextDecoder } from '../textDecoder.ts'

/** The encodings to choose from. Among all that it knows, the detector takes "20 °C" and "perché" for Russian. */
const FOREIGN = [
  ...['big5', 'windows-31j', 'windows-949', 'euc-jp', 'gb18030'],
  ...[
    'ibm866',
    'windows-874',
    'koi8-r',
    'koi8-u',
    'iso-8859-5',
    'iso-8859-6',
    'iso-8859-7',
    'iso-8859-8',
    'windows-1251',
    'windows-1253',
    'windows-1255',
    'windows-1256',
    'windows-1258',
    'x-mac-cyrillic',
  ],
]
const LATIN = ['ibm437', 'iso-8859-2', 'iso-8859-13', 'windows-1250', 'windows-1254', 'windows-1257', 'windows-1258']
export const COMMON = 'windows-1252'
const LIKELY = 0.02
/** Texts in another script are recognised with more confidence. */
const SURE = 0.1
/** Another encoding wins only if even this share of its confidence beats that of the most common one. */
const LEAD = 0.7

const BYTES = Uint8Array.from({ length: 256 }, (_, byte) => byte)

/** The detector knows texts by their small letters, and takes "МОСКВА" for another encoding. */
function writeSmall(part: Uint8Array, encoding: string): Uint8Array {
  const letters = [...createTextDecoder(encoding).decode(BYTES)]
  // Encodings with two bytes for a letter are left alone.
  if (letters.length < BYTES.length)
    return part
  const small = letters.map(letter => letter === '\uFFFD' ? -1 : letters.indexOf(letter.toLowerCase()))
  return part.map(byte => small[byte]! < 0 ? byte : small[byte]!)
}

interface Guess { encoding: string, confidence: number }

/** The detector's answer when the text cannot be in the encoding that it was asked about. */
const NONE = 'ascii'

/** Macs write most small letters of Russian as Windows does, which is likelier. */
const LIKELINESS: Record<string, number> = { 'x-mac-cyrillic': 0.93 }

/** The likeliest first. */
function guess(part: Uint8Array, encodings: string[]): Guess[] {
  return [...encodings, COMMON].map((encoding) => {
    const found = chardet.detectAll(writeSmall(part, encoding), { includeEncodings: [encoding, NONE], noMatchEncoding: NONE, ignoreThreshold: true })
    const confidence = found.find(({ encoding }) => encoding?.toLowerCase() !== NONE)?.confidence ?? 0
    return { encoding, confidence: confidence * (LIKELINESS[encoding] ?? 1) }
  }).sort((a, b) => b.confidence - a.confidence)
}

/** One damaged letter rules out all encodings that have two bytes for each: then the surer half tells. */
function guessForeign(sample: Uint8Array): Guess[] {
  const guesses = guess(sample, FOREIGN)
  const middle = sample.indexOf(0x0A, sample.length / 2) + 1
  if (middle === 0 || middle === sample.length || guesses[0]!.confidence >= SURE)
    return guesses
  const ofHalves = [sample.subarray(0, middle), sample.subarray(middle)].map(half => guess(half, FOREIGN))
  return [guesses, ...ofHalves].sort(([a], [b]) => b!.confidence - a!.confidence)[0]!
}

/** Many rows of plain numbers make the detector doubt the words above them. Source code and English lines stay: among them "[äöü]" is no Russian word. */
function dropNumbers(sample: Uint8Array): Uint8Array {
  const text = Array.from(sample, byte => String.fromCharCode(byte)).join('')
  const count = (line: string, letters: RegExp) => line.match(letters)?.length ?? 0
  const rest = text.replace(/^[\0-\x7F]*?\n/gm, line => count(line, /\d/g) > count(line, /[a-z]/gi) ? '' : line)
  return Uint8Array.from(rest, letter => letter.charCodeAt(0))
}

function choose(guesses: Guess[]): string {
  const [best] = guesses
  const common = guesses.find(({ encoding }) => encoding === COMMON)!
  return best!.confidence >= LIKELY && best!.confidence * LEAD > common.confidence ? best!.encoding : COMMON
}

/** What the detector takes a text in another script for. */
export const detectForeign = (sample: Uint8Array): string => choose(guessForeign(dropNumbers(sample)))

/** What the detector takes a text in Latin letters for. Old Windows writes quotes and "€" with bytes that are no letters for ISO. */
export function detectLatin(sample: Uint8Array, isOfWindows: boolean): string {
  return choose(guess(sample, isOfWindows ? LATIN.filter(encoding => !encoding.startsWith('iso')) : LATIN))
}
