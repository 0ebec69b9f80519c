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

/** How a text is written. A part will do that has letters beyond the plain ones. */
export const encodingOf = (bytes: Uint8Array): string => markedEncoding(bytes) ?? (isUtf8(bytes) ? 'utf-8' : 'windows-1252')

/** Text in whatever way it was written: many spreadsheets still export their tables in the encoding of old Windows. */
export function decodeText(bytes: Uint8Array): string {
  if (!markedEncoding(bytes) && bytes.subarray(0, HEAD).includes(0))
    throw new UnreadableFile('unknownFormat')
  return new TextDecoder(encodingOf(bytes)).decode(bytes)
}

/** Its bytes are the text already. */
export const isPlainUtf8 = (bytes: Uint8Array): boolean => !markedEncoding(bytes) && !bytes.subarray(0, HEAD).includes(0) && isUtf8(bytes)
