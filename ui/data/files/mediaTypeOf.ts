/**
 * Finds a media type by the ending of a file name. The table is kept by type, with several
 * extensions parted by a space, and is turned round once, when the module loads, into a map by
 * extension. A lookup takes what follows the last dot, in lower case.
 */
const MEDIA_TYPES: Record<string, string> = {
  'application/json': 'json',
  'application/pdf': 'pdf',
  'application/msword': 'doc',
  'application/vnd.ms-excel': 'xls',
  'application/vnd.ms-powerpoint': 'ppt',
  'application/vnd.openxmlformats-officedocument.presentationml.presentation': 'pptx',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': 'xlsx',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': 'docx',
  'application/xml': 'xml',
  'application/zip': 'zip',
  'audio/mp4': 'm4a',
  'audio/mpeg': 'mp3',
  'audio/ogg': 'ogg',
  'audio/wav': 'wav',
  'image/avif': 'avif',
  'image/gif': 'gif',
  'image/jpeg': 'jpg jpeg',
  'image/png': 'png',
  'image/svg+xml': 'svg',
  'image/webp': 'webp',
  'text/css': 'css',
  'text/csv': 'csv',
  'text/html': 'html htm',
  'text/javascript': 'js mjs',
  'text/markdown': 'md markdown',
  'text/plain': 'txt log',
  'video/mp4': 'mp4',
  'video/quicktime': 'mov',
  'video/webm': 'webm',
}

/**
 * "jpg jpeg" becomes two entries for one type, so "Photo.JPG" gives "image/jpeg". An extension
 * listed under two types would keep the later one.
 */
const byExtension = new Map(Object.entries(MEDIA_TYPES).flatMap(([type, extensions]) => extensions.split(' ').map(extension => [extension, type])))

/** What a browser would say of a picked file by its name; empty when unknown. */
export const mediaTypeOf = (fileName: string): string => byExtension.get(fileName.split('.').at(-1)!.toLowerCase()) ?? ''
