const BRACKETS = ['[sources_used]', '[/sources_used]', '[source_used]', '[/source_used]', '[vorn_attachments_inline]', '[/vorn_attachments_inline]']
const PREFIXES = [
  'source_ids:',
  'source_ids_used:',
  'source ids:',
  'source ids used:',
  'sources_used:',
  'source used:',
  'vorn_media_ids:',
  'vorn_document_ids:',
]

const HAS_MARKERS = /source|vorn_/i
/** The brackets of a block, or a marker in the line; at the end of the text it may still be written. */
const TOKEN = /\[(\/?)(sources?_used|vorn_attachments_inline)\]|\[\[vorn_(?:media|docs):[^\]\n]*(?:\]\]|$)/gi
const FENCE = /^ {0,3}(`{3,}|~{3,})/
/** Models put markers into lists and quotes, or dress them as code. */
const DRESS = /^(?:[\s>*+\-_`]|\d{1,3}[.)]\s)+|(?<![\s*_`])[\s*_`]+$/g
const REMOVED = '\0'

const isBlank = (line: string | undefined) => !line?.trim()
const plainForm = (line: string) => line.replace(DRESS, '').toLowerCase()

/** A UUID, or words joined by "_". */
const ID = /^(?:[\da-f]{8}-[\da-f-]{27}|[a-z]+(?:_[a-z\d]+)+)$/i

/** Ids hold no blanks. Words that are also said to a reader, as in "Source used: RFC2119", need more than that behind them. */
function areIds(text: string, isProse: boolean): boolean {
  const ids = text.replace(/[[\]"'`*]/g, '').split(',').map(id => id.trim()).filter(Boolean)
  return ids.every(id => isProse ? ID.test(id) : !/\s/.test(id))
}

/** Whether a line only tells the program which sources a reply used. */
export function isSourceMarkerLine(line: string): boolean {
  if (!HAS_MARKERS.test(line))
    return false
  const text = plainForm(line)
  const bare = text.replace(/[*`]/g, '')
  return BRACKETS.includes(text) || PREFIXES.some(prefix => bare.startsWith(prefix) && areIds(bare.slice(prefix.length), prefix.includes(' ')))
}

function isMarkerBegun(line: string): boolean {
  // No marker is so long, and a long line takes seconds.
  const text = line.length > 200 ? '' : plainForm(line)
  return text !== '' && [...BRACKETS, ...PREFIXES].some(marker => marker.startsWith(text))
}

/** Leaves a sign in the place of each marker that is more than a line. */
function cutBlocks(text: string, isStreaming: boolean): string {
  let result = ''
  let end = 0
  let open: { kind: string, at: number } | undefined
  const cut = (from: number, to: number) => {
    result += `${text.slice(end, from)}\n${REMOVED}\n`
    end = to
  }
  for (const { 0: token, 1: slash, 2: name, index } of text.matchAll(TOKEN)) {
    const kind = name?.toLowerCase().replace('sources', 'source')
    if (!kind && !open) {
      cut(index, index + token.length)
    }
    else if (kind && !slash) {
      open ??= { kind, at: index }
    }
    else if (kind && open?.kind === kind) {
      cut(open.at, index + token.length)
      open = undefined
    }
  }
  if (open && isStreaming)
    cut(open.at, text.length)
  return result + text.slice(end)
}

/** A fence around nothing but markers goes with them. */
function isFencedMarker(lines: string[], fence: string): boolean {
  const start = lines.findLastIndex(line => FENCE.exec(line)?.[1] === fence)
  const inside = lines.slice(start + 1)
  if (start < 0 || inside.length === 0 || !inside.every(isSourceMarkerLine))
    return false
  lines.length = start
  return true
}

/** A reply as it is shown: without the lines and blocks that name its sources. All else stays, blank lines in code too. */
export function stripSourceMarkersFromText(text: string, { isStreaming = false } = {}): string {
  const lastLine = text.slice(text.lastIndexOf('\n') + 1)
  const isLastBegun = isStreaming && isMarkerBegun(lastLine)
  if (!isLastBegun && !HAS_MARKERS.test(text))
    return text
  const marked = cutBlocks(isLastBegun ? text.slice(0, text.length - lastLine.length) + REMOVED : text, isStreaming)

  const lines: string[] = []
  let fence: string | undefined
  let hasRemoved = false
  let isAfterRemoved = false
  const remove = () => {
    hasRemoved = isAfterRemoved = true
    while (lines.length > 1 && isBlank(lines.at(-1)) && isBlank(lines.at(-2)))
      lines.pop()
  }
  for (const line of marked.split('\n')) {
    const marker = FENCE.exec(line)?.[1]
    if (fence && marker?.startsWith(fence)) {
      const isOnlyMarkers = isFencedMarker(lines, fence)
      fence = undefined
      if (isOnlyMarkers) {
        remove()
        continue
      }
    }
    else if (!fence && marker) {
      fence = marker
    }
    else if (line === REMOVED || (!fence && isSourceMarkerLine(line))) {
      remove()
      continue
    }
    // The blank lines before and behind a marker become one.
    if (isAfterRemoved && isBlank(line) && isBlank(lines.at(-1)))
      continue
    isAfterRemoved &&= isBlank(line)
    lines.push(line)
  }
  return hasRemoved ? lines.join('\n').replace(/^\s*\n/, '').trimEnd() : text
}
