import { createTextDecoder } from './textDecoder.ts'

/** Shows that letters take two or four bytes each, in a text without a mark at its beginning. */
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

/** Shorter bytes are a whole text. Longer ones may be a part, whose last character may be cut. */
const SHORTEST_PART = 16 * 1024

export function isUtf8(bytes: Uint8Array): boolean {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: bytes.length >= SHORTEST_PART })
    return true
  }
  catch {
    return false
  }
}
