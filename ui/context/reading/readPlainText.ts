import { decoderNamedIn } from '#shared/web/decodePage.ts'
import { isUtf8, markedEncoding } from '#shared/web/markedEncoding.ts'
import { createFileDataFilter } from './createFileDataFilter.ts'
import { UnreadableFile } from './unreadableFile.ts'

const HEAD = 8000
/** Web pages that Safari saves are binary files, but begin with letters. */
const isBinary = (bytes: Uint8Array) => bytes.subarray(0, HEAD).includes(0) || new TextDecoder('latin1').decode(bytes.subarray(0, 8)) === 'bplist00'

/** Its bytes are the text already. */
export const isPlainUtf8 = (bytes: Uint8Array): boolean => !markedEncoding(bytes) && !isBinary(bytes) && isUtf8(bytes)

async function decoderOf(bytes: Uint8Array): Promise<Pick<TextDecoder, 'decode'>> {
  if (isPlainUtf8(bytes))
    return new TextDecoder()
  const named = isUtf8(bytes) ? undefined : decoderNamedIn(bytes)
  // The text is not UTF-8, even if it says so.
  if (named && named.encoding !== 'utf-8')
    return named
  // Loaded only when needed: the tables of old encodings are large.
  return (await import('#shared/web/encodingOf.ts')).decoderFor(bytes)
}

/** Text in whatever way it was written: many spreadsheets still export their tables in the encoding of old Windows. */
export async function decodeText(bytes: Uint8Array): Promise<string> {
  if (!markedEncoding(bytes) && isBinary(bytes))
    throw new UnreadableFile('unknownFormat')
  return createFileDataFilter()((await decoderOf(bytes)).decode(bytes))
}
