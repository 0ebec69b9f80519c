import { mediaTypeOf } from '#ui/data/files/mediaTypeOf.ts'

type FileKind = 'picture' | 'media' | 'pdf' | 'zip' | 'oldOffice' | 'rtf' | 'text'

/** So many first bytes tell a file's kind. */
export const HEAD_LENGTH = 32

const latin = (bytes: Uint8Array, start: number, end: number) => String.fromCharCode(...bytes.subarray(start, end))

const isAt = (bytes: Uint8Array, text: string, offset = 0) => latin(bytes, offset, offset + text.length) === text

function typeOfBoxes(bytes: Uint8Array): string {
  const brand = latin(bytes, 8, 12).toLowerCase()
  if (/^avi[fs]$/.test(brand))
    return 'image/avif'
  if (/^(?:hei[cxms]|mif1|msf1)$/.test(brand))
    return 'image/heic'
  return brand.startsWith('qt') ? 'video/quicktime' : brand.startsWith('m4a') ? 'audio/mp4' : 'video/mp4'
}

/** The media type by the first bytes of a file; empty when they say nothing. */
export function sniffMimeType(bytes: Uint8Array): string {
  if (isAt(bytes, '\x89PNG\r\n\x1A\n'))
    return 'image/png'
  if (isAt(bytes, '\xFF\xD8\xFF'))
    return 'image/jpeg'
  if (isAt(bytes, 'GIF87a') || isAt(bytes, 'GIF89a'))
    return 'image/gif'
  if (isAt(bytes, 'RIFF'))
    return isAt(bytes, 'WEBP', 8) ? 'image/webp' : isAt(bytes, 'WAVE', 8) ? 'audio/wav' : ''
  // Some servers send a blank line or a byte order mark before a PDF.
  if (/^[\s\0\xEF\xBB\xBF]*%PDF-/.test(latin(bytes, 0, HEAD_LENGTH)))
    return 'application/pdf'
  if (bytes.length >= 12 && isAt(bytes, 'ftyp', 4))
    return typeOfBoxes(bytes)
  if (isAt(bytes, '\x1A\x45\xDF\xA3'))
    return 'video/webm'
  if (isAt(bytes, 'OggS'))
    return 'video/ogg'
  // A text may begin with "ID3", too.
  const hasTitle = isAt(bytes, 'ID3') && bytes[3]! <= 4
  // Voice recorders write the sound alone.
  if (hasTitle || /^\xFF[\xF3\xFB]/.test(latin(bytes, 0, 2)))
    return 'audio/mpeg'
  if (isAt(bytes, 'BM') && isAt(bytes, '\0\0\0\0', 6))
    return 'image/bmp'
  if (isAt(bytes, '\0\0\x01\0'))
    return 'image/x-icon'
  return ''
}

/** So many bytes tell whether a text is a mail. */
export const MAIL_HEAD_LENGTH = 64 * 1024

/** What a file holds by its first bytes: a name can lie, and stored texts keep the name of the file that they come from. */
export function kindOf(head: Uint8Array): FileKind {
  const type = sniffMimeType(head)
  if (type === 'application/pdf')
    return 'pdf'
  if (type)
    return type.startsWith('image/') ? 'picture' : 'media'
  if (isAt(head, 'PK\x03\x04') || isAt(head, 'PK\x05\x06'))
    return 'zip'
  if (isAt(head, '{\\rtf'))
    return 'rtf'
  return isAt(head, '\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1') ? 'oldOffice' : 'text'
}

/** A vector drawing is a text to models; all other pictures go to them as such. */
export const isPictureType = (type: string | undefined): boolean => /^image\/(?!svg)/i.test(type ?? '')
export const isPlayableType = (type: string | undefined): boolean => /^(?:video|audio)\//i.test(type ?? '')

/** What programs say of files that they do not know. */
const isGeneric = (type: string) => /^(?:application\/(?:octet-stream|x-binary|binary|unknown)|binary\/octet-stream)?$/i.test(type)

const EXTENSIONS: Record<string, string> = {
  'image/bmp': 'bmp',
  'image/x-icon': 'ico',
  'image/heic': 'heic',
  'video/ogg': 'ogv',
  'video/x-matroska': 'mkv',
  'image/jpeg': 'jpg',
  'audio/mpeg': 'mp3',
}
export function extensionOf(type: string): string {
  return EXTENSIONS[type] ?? type.split('/').at(-1)!.replace(/\+.*$/, '').replace('quicktime', 'mov').replace('plain', 'txt')
}

/** For pictures, videos and sounds the bytes decide: models can read neither wrong types nor files that only pass for pictures, and many systems take "lines.ts" for a video. */
function settleType({ name, type }: { name: string, type: string }, head: Uint8Array): string {
  const sniffed = sniffMimeType(head)
  const declared = isGeneric(type) ? sniffed || mediaTypeOf(name) : type
  const isWrong = isPictureType(sniffed) || isPictureType(declared) || (isPlayableType(declared) && !isPlayableType(sniffed))
  return isWrong ? sniffed || 'text/plain' : declared
}

/** Name and media type of a file that came with none of its own. */
export function nameFile(file: { name: string, type: string }, head: Uint8Array): { name: string, type: string } {
  const { name } = file
  const settled = settleType(file, head)
  if (!settled || (name && !/\.bin$/i.test(name)))
    return { name: name || 'attachment', type: settled }
  const stem = name.replace(/\.bin$/i, '') || 'attachment'
  return { name: `${stem}.${extensionOf(settled)}`, type: settled }
}
