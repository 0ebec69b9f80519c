/*
 * Turns what models answer into files, from loosely shaped values or from the pictures in a
 * Markdown text. A value is searched for bytes under a range of known field names, and its type
 * and name are then settled from the bytes, the declared fields and the address. Helpers answer
 * with empty bytes when they cannot read something, which lets the search move on to the next
 * candidate. Data addresses in a text take that same path, while web addresses are fetched.
 */
import { mediaTypeOf } from '#ui/data/files/mediaTypeOf.ts'
import { extensionOf, sniffMimeType } from '../reading/fileKind.ts'

type Fields = Record<string, any>

const isFields = (value: unknown): value is Fields => typeof value === 'object' && value !== null

/**
 * Other entries are dropped, since conversion would turn them into zeros and a list of objects
 * would pass for bytes.
 */
const numbersIn = (list: unknown[]) => Uint8Array.from(list.filter(item => typeof item === 'number'))

/** Bytes in any of the forms in which client libraries and JSON carry them; empty when it holds none. */
function toGeneratedBytes(value: unknown): Uint8Array<ArrayBuffer> {
  if (value instanceof ArrayBuffer)
    return new Uint8Array(value)
  if (ArrayBuffer.isView(value))
    return new Uint8Array(value.buffer as ArrayBuffer, value.byteOffset, value.byteLength)
  const list = isFields(value) && value.type === 'Buffer' ? value.data : value
  return Array.isArray(list) ? numbersIn(list) : new Uint8Array()
}

/** Reads both alphabets of Base64, with or without padding. */
function decodeBase64Bytes(text: string): Uint8Array<ArrayBuffer> {
  try {
    // "-_8=" becomes "+/8", which decodes to two bytes. Text that is no Base64 throws and ends up
    // as empty bytes.
    return Uint8Array.fromBase64(text.replaceAll('-', '+').replaceAll('_', '/').replace(/[\s=]/g, '')) as Uint8Array<ArrayBuffer>
  }
  catch {
    return new Uint8Array()
  }
}

/** Models also write a bare "%", as in "100%". */
function decodeText(text: string): string {
  try {
    // "100%" becomes "100%25" and decodes to "100%", while "%22" is left for the decoder. Escapes
    // that are no valid UTF-8, such as "%FF", still throw, and the text is then used as it came.
    return decodeURIComponent(text.replace(/%(?![\da-f]{2})/gi, '%25'))
  }
  catch {
    return text
  }
}

function readDataUrl(value: unknown): { type?: string, bytes: Uint8Array<ArrayBuffer> } | undefined {
  if (typeof value !== 'string' || !value.startsWith('data:') || !value.includes(','))
    return undefined
  // Only the first comma separates, as the data may hold more. A head of "image/png;base64" gives
  // the type "image/png".
  const start = value.indexOf(',')
  const head = value.slice('data:'.length, start)
  const data = value.slice(start + 1)
  return { type: head.split(';')[0], bytes: head.endsWith(';base64') ? decodeBase64Bytes(data) : new TextEncoder().encode(decodeText(data)) }
}

const TYPE_KEYS = ['mediaType', 'mimeType', 'contentType', 'type', 'media_type', 'mime_type']
const NAME_KEYS = ['name', 'filename', 'fileName']
const BASE64_KEYS = ['base64Data', 'base64', 'b64_json']
const BYTES_KEYS = ['uint8ArrayData', 'uint8Array', 'bytes', 'data', 'image', 'video', 'fileData']
const ADDRESS_KEYS = ['dataUrl', 'data_url', 'url', 'src']

function firstText(nodes: readonly Fields[], keys: readonly string[]): string | undefined {
  // Goes node by node, so any key of an earlier node beats every key of a later one.
  return nodes.flatMap(node => keys.map(key => node[key])).find(value => typeof value === 'string' && value.trim())
}

async function findBytes(nodes: readonly Fields[]): Promise<{ type?: string, bytes: Uint8Array<ArrayBuffer> }> {
  const values = (keys: readonly string[]) => nodes.flatMap(node => keys.map(key => node[key]))
  // Only under these keys is a plain string taken for Base64. Elsewhere a string counts only if it
  // is a data address, so a web address yields no bytes.
  for (const value of values(BASE64_KEYS)) {
    const bytes = typeof value === 'string' ? readDataUrl(value)?.bytes ?? decodeBase64Bytes(value) : new Uint8Array()
    if (bytes.length > 0)
      return { bytes }
  }
  // The nodes themselves come last, for a value that is a blob or a list of bytes itself.
  for (const value of [...values(BYTES_KEYS), ...values(ADDRESS_KEYS), ...nodes]) {
    const found = readDataUrl(value) ?? { bytes: value instanceof Blob ? new Uint8Array(await value.arrayBuffer()) : toGeneratedBytes(value) }
    if (found.bytes.length > 0)
      return found
  }
  return { bytes: new Uint8Array() }
}

/**
 * A name whose ending does not fit the type gets a new one: "a.jpg" with image/png becomes
 * "a.png". Endings of more than five characters are kept as part of the name.
 */
const named = (name: string, type: string) => mediaTypeOf(name) === type ? name : `${name.replace(/\.[^.]{1,5}$/, '')}.${extensionOf(type)}`

/** Files out of what a model call answered, whatever form its library gives them. */
export async function extractGeneratedFiles(values: readonly unknown[] = []): Promise<File[]> {
  // Gives one file for each value, in the same order; it is empty when no bytes were found.
  return Promise.all(values.map(async (value, index) => {
    const file = isFields(value) && value.file ? value.file : value
    if (file instanceof File && file.size > 0 && file.type && file.type !== 'application/octet-stream')
      return file
    const text = readDataUrl(file)
    // The inner file stands before its wrapper, so its fields win.
    const nodes = [file, value].flatMap(node => isFields(node) ? [node, node.file, node.image, node.video, node.audio].filter(isFields) : [])
    const { type: foundType, bytes } = text ?? await findBytes(nodes)
    const declared = firstText(nodes, TYPE_KEYS)
    // What the bytes show outranks what was declared. A declared type needs a slash, because
    // "type" may also hold a word such as "Buffer".
    const type = sniffMimeType(bytes) || (declared?.includes('/') ? declared : undefined) || foundType || 'application/octet-stream'
    return new File([bytes], named(firstText(nodes, NAME_KEYS) ?? `generated-${Date.now()}${index > 0 ? `-${index + 1}` : ''}`, type), { type })
  }))
}

/** Addresses of the pictures that a text shows, each once. */
function findMarkdownImageSources(text: string): string[] {
  const sources = [...text.matchAll(/!\[[^\]]*\]\(\s*(?:<([^>]*)>|([^\s)]+))(?:\s+(?:"[^"]*"|'[^']*'))?\s*\)/g)].map(([, inBrackets, plain]) =>
    (inBrackets ?? plain!).trim(),
  )
  return [...new Set(sources.flatMap((source) => {
    const url = URL.parse(source)
    // Relative addresses do not parse and drop out. The normalised form lets two spellings of one
    // address count once.
    return source.startsWith('data:image/') ? [source] : url && /^https?:$/.test(url.protocol) ? [url.href] : []
  }))]
}

interface MarkdownImageRequest {
  text: string
  maxFiles?: number
  fetchFn?: typeof fetch
  abortSignal?: AbortSignal
}

/** The pictures that a text shows as files; what cannot be fetched is left out. */
export async function extractMarkdownImageFiles({ text, maxFiles = 4, fetchFn = fetch, abortSignal }: MarkdownImageRequest): Promise<File[]> {
  const files: File[] = []
  // The limit counts addresses, not successes, so a failed fetch uses up a place. At least one is
  // tried, even with a limit of 0.
  for (const [index, source] of findMarkdownImageSources(text).slice(0, Math.max(1, maxFiles)).entries()) {
    if (source.startsWith('data:')) {
      files.push(...await extractGeneratedFiles([source]))
      continue
    }
    try {
      const response = await fetchFn(source, { signal: abortSignal })
      const body = await response.blob()
      const type = (body.type || response.headers.get('content-type') || '').split(';')[0]!.trim().toLowerCase()
      // A page that is sent with status 200 in place of the picture fails the type check.
      if (response.ok && body.size > 0 && type.startsWith('image/'))
        files.push(new File([body], `generated-${Date.now()}-${index + 1}.${extensionOf(type)}`, { type }))
    }
    catch {
      // An abort ends the whole extraction; any other failure costs only this picture.
      if (abortSignal?.aborted)
        throw new DOMException('The operation was aborted.', 'AbortError')
    }
  }
  return files
}
