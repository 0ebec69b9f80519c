import { decoderFor, isUtf8, markedEncoding } from '#shared/web/encodingOf.ts'
import { createFileDataFilter } from './createFileDataFilter.ts'
import { UnreadableFile } from './unreadableFile.ts'

const HEAD = 8000

/** Text in whatever way it was written: many spreadsheets still export their tables in the encoding of old Windows. */
export function decodeText(bytes: Uint8Array): string {
  if (!markedEncoding(bytes) && bytes.subarray(0, HEAD).includes(0))
    throw new UnreadableFile('unknownFormat')
  return createFileDataFilter()(decoderFor(bytes).decode(bytes))
}

/** Its bytes are the text already. */
export const isPlainUtf8 = (bytes: Uint8Array): boolean => !markedEncoding(bytes) && !bytes.subarray(0, HEAD).includes(0) && isUtf8(bytes)
