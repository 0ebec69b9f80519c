const NAMED = /charset\s*=\s*["']?([\w-]+)/i
const HEAD = 1024
const [LESS_THAN, GREATER_THAN] = [0x3C, 0x3E]

/** What the page says at its beginning. That could be read, so it is written in single bytes, whatever some programs claim. */
function encodingInPage(bytes: Uint8Array): (string | undefined)[] {
  const head = new TextDecoder('latin1').decode(bytes.subarray(0, HEAD))
  const declared = /^(?:ï»¿)?\s*<\?xml[^>]*\sencoding\s*=\s*["']([\w-]+)/i.exec(head)?.[1]
  const inMeta = /<meta[^>]+charset[^>]*>/i.exec(head)?.[0].match(NAMED)?.[1]
  return [declared, inMeta].filter(name => !/^utf-?16/i.test(name ?? ''))
}

/** What stands between the marks and has other than plain letters: among all the others, a few words would hardly count. */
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
  // What it knows of old encodings is large.
  const { decoderFor, isUtf8 } = await import('./encodingOf.ts')
  const texts = isUtf8(bytes) ? [] : [...foreignTexts(bytes)]
  return decoderFor(texts.length > 0 ? new Uint8Array(await new Blob(texts as BlobPart[]).arrayBuffer()) : bytes).decode(bytes)
}

/** The text of a page in the encoding that its server or the page itself names, else as it seems to be written. */
export async function decodePage(bytes: Uint8Array, contentType: string): Promise<string> {
  for (const encoding of [NAMED.exec(contentType)?.[1], ...encodingInPage(bytes)]) {
    try {
      return new TextDecoder(encoding ?? 'none').decode(bytes)
    }
    catch {
      // Not named, or by a name that nobody knows.
    }
  }
  return decodeByGuess(bytes)
}
