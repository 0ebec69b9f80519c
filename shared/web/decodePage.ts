import { isUtf8 } from './markedEncoding.ts'

const NAMED = /charset\s*=\s*["']?([\w-]+)/i
const HEAD = 1024
const [LESS_THAN, GREATER_THAN] = [0x3C, 0x3E]

/** Byte order marks, which browsers believe before anything else. */
const MARKS = { 'utf-8': [0xEF, 0xBB, 0xBF], 'utf-16le': [0xFF, 0xFE], 'utf-16be': [0xFE, 0xFF] }
const encodingByMark = (bytes: Uint8Array) => Object.entries(MARKS).find(([, mark]) => mark.every((byte, index) => bytes[index] === byte))?.[0]

/** The encodings that the page names at its beginning. It could be read there, so it is written in single bytes, whatever some programs claim. */
function encodingInPage(bytes: Uint8Array): (string | undefined)[] {
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, HEAD))
  const declared = /^(?:ï»¿)?\s*<\?xml[^>]*\sencoding\s*=\s*["']([\w-]+)/i.exec(head)?.[1]
  const inMeta = /<meta[^>]+charset[^>]*>/i.exec(head)?.[0].match(NAMED)?.[1]
  return [declared, inMeta].filter(name => !/^utf-?16/i.test(name ?? ''))
}

/** The texts between tags that have other than plain letters: within the whole page, a few words would hardly count. */
function* foreignTexts(bytes: Uint8Array): Generator<Uint8Array> {
  for (let begin = 0; begin < bytes.length;) {
    const end = bytes.indexOf(LESS_THAN, begin)
    const text = bytes.subarray(begin, end < 0 ? undefined : end)
    if (text.some(byte => byte > 0x7F))
      yield text
    const next = end < 0 ? -1 : bytes.indexOf(GREATER_THAN, end)
    if (next < 0)
      return
    begin = next + 1
  }
}

async function decodeByGuess(bytes: Uint8Array): Promise<string> {
  const texts = isUtf8(bytes) ? [] : [...foreignTexts(bytes)]
  // Loaded only when needed, since its tables of old encodings are large.
  const { decoderFor } = await import('./encodingOf.ts')
  return decoderFor(texts.length > 0 ? new Uint8Array(await new Blob(texts as BlobPart[]).arrayBuffer()) : bytes).decode(bytes)
}

/** Decodes by the first name that is an encoding. */
function decoderNamed(names: (string | undefined)[]): TextDecoder | undefined {
  for (const name of names) {
    try {
      return new TextDecoder(name ?? 'none')
    }
    catch {
      // There is no name, or an unknown one.
    }
  }
  return undefined
}

/** By what a page or another file of markup says of itself. */
export const decoderNamedIn = (bytes: Uint8Array): TextDecoder | undefined => decoderNamed(encodingInPage(bytes))

/** The text of a page in the encoding that its mark, its server or the page itself names, else as it seems to be written. */
export async function decodePage(bytes: Uint8Array, contentType: string): Promise<string> {
  const decoder = decoderNamed([encodingByMark(bytes), NAMED.exec(contentType)?.[1], ...encodingInPage(bytes)])
  return decoder ? decoder.decode(bytes) : decodeByGuess(bytes)
}
