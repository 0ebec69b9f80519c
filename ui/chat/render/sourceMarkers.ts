const BRACKETS = ['[sources_used]', '[/sources_used]', '[source_used]', '[/source_used]', '[vorn_attachments_inline]', '[/vorn_attachments_inline]']
const PREFIXES = ['source_ids:', 'source_ids_used:', 'source ids:', 'source ids used:', 'sources_used:', 'source used:', 'vorn_media_ids:', 'vorn_document_ids:']

const BLOCK = /\[sources?_used\][\s\S]*?\[\/sources?_used\]|\[vorn_attachments_inline\][\s\S]*?\[\/vorn_attachments_inline\]|\[\[vorn_(?:media|docs):[^\]\n]*\]\]/gi
/** What a growing text has begun and not yet ended. */
const OPEN_BLOCK = /(?:\[(?:sources?_used|vorn_attachments_inline)\]|\[\[vorn_(?:media|docs):)[\s\S]*$/i
const FENCED = /^ {0,3}(`{3,}|~{3,})[\w \t-]*\n([\s\S]*?)\n {0,3}\1[ \t]*$/gm
const FENCE = /^ {0,3}(`{3,}|~{3,})/
const REMOVED = '\0'

const isBlank = (line: string | undefined) => !line?.trim()

/** Whether a line only tells the program which sources a reply used. */
export function isSourceMarkerLine(line: string): boolean {
  const text = line.trim().toLowerCase()
  return BRACKETS.includes(text) || PREFIXES.some(prefix => text.startsWith(prefix))
}

const isMarkerBegun = (line: string) => !isBlank(line) && [...BRACKETS, ...PREFIXES].some(marker => marker.startsWith(line.trim().toLowerCase()))

/** A reply as it is shown: without the lines and blocks that name its sources. All else stays, blank lines in code too. */
export function stripSourceMarkersFromText(text: string, { isStreaming = false } = {}): string {
  if (!isStreaming && !/source|vorn_/i.test(text))
    return text
  let marked = text
    .replace(FENCED, (block, _, code: string) => code.split('\n').every(isSourceMarkerLine) ? REMOVED : block)
    .replace(BLOCK, `\n${REMOVED}\n`)
  if (isStreaming)
    marked = marked.replace(OPEN_BLOCK, `\n${REMOVED}`).replace(/[^\n]+$/, line => isMarkerBegun(line) ? REMOVED : line)

  const lines: string[] = []
  let fence: string | undefined
  let hasRemoved = false
  let isAfterRemoved = false
  for (const line of marked.split('\n')) {
    const marker = FENCE.exec(line)?.[1]
    if (line === REMOVED || (!fence && isSourceMarkerLine(line))) {
      hasRemoved = isAfterRemoved = true
      while (lines.length > 1 && isBlank(lines.at(-1)) && isBlank(lines.at(-2)))
        lines.pop()
      continue
    }
    if (fence ? marker?.startsWith(fence) : marker)
      fence = fence ? undefined : marker
    // The blank lines before and behind a marker become one.
    if (isAfterRemoved && isBlank(line) && isBlank(lines.at(-1)))
      continue
    isAfterRemoved &&= isBlank(line)
    lines.push(line)
  }
  return hasRemoved ? lines.join('\n').replace(/^\s*\n/, '').trimEnd() : text
}
