interface Fence {
  line: number
  column: number
  signs: string
  /** The language and what else stands behind the signs. */
  words: string
  /** Only a bare fence can end code. One behind the sign of a list begins some. */
  isBare: boolean
}

const HAS_DOCUMENT = /(?:```|~~~)[ \t]*(?:markdown|mdx?)\b/i
const FENCE = /^((?:[ \t]|(?:[-*+]|\d{1,9}[.)])[ \t])*)(`{3,}(?!.*`)|~{3,})\s*(.*)/

function readFences(lines: readonly string[]): Fence[] {
  return lines.flatMap((text, line) => {
    const [, before = '', signs, words = ''] = FENCE.exec(text) ?? []
    return signs ? [{ line, column: before.replaceAll('\t', '    ').length, signs, words, isBare: !words && !before.trim() }] : []
  })
}

const isDocument = ({ words }: Fence): boolean => /^(?:markdown|mdx?)\b/i.test(words)
const ends = (fence: Fence, opening: Fence): boolean => fence.isBare && fence.signs.startsWith(opening.signs) && fence.column < opening.column + 4

/** Code without a language, such as a tree of folders, follows an empty line or a colon. */
const beginsTree = (lines: readonly string[], { line }: Fence): boolean => /^\s*$|:(?:\*\*)?\s*$/.test(lines[line - 1]!) && /\S/.test(lines[line + 1] ?? '')

/** Counts the fences of the code within a document: none if there is no such code, or if the document has no end. */
function countInner(lines: readonly string[], opening: Fence, fences: readonly Fence[], isStreaming: boolean): number {
  let code: Fence | undefined
  let hasCode = false
  const end = fences.findIndex((fence) => {
    if (code) {
      code = ends(fence, code) ? undefined : code
      return false
    }
    if (!fence.signs.startsWith(opening.signs))
      return false
    if (fence.isBare && !(hasCode && beginsTree(lines, fence)))
      return ends(fence, opening)
    code = fence
    hasCode = true
    return false
  })
  if (!hasCode)
    return 0
  return end < 0 && isStreaming ? fences.length : Math.max(end, 0)
}

/**
 * Models put a document between the same fences as the code within, whose first end would also be that of the document.
 * So the document's own fences get more signs.
 */
export function nestFences(markdown: string, isStreaming: boolean): string {
  if (!HAS_DOCUMENT.test(markdown))
    return markdown
  const lines = markdown.split('\n')
  for (let fences = readFences(lines); fences.length > 0;) {
    const [opening, ...rest] = fences as [Fence, ...Fence[]]
    const inner = isDocument(opening) ? countInner(lines, opening, rest, isStreaming) : 0
    if (inner > 0) {
      const length = Math.max(...rest.slice(0, inner).map(({ signs }) => signs.length)) + 1
      for (const { line, signs } of [opening, ...rest.slice(inner, inner + 1)])
        lines[line] = lines[line]!.replace(signs, signs[0]!.repeat(length))
    }
    const end = inner || rest.findIndex(fence => ends(fence, opening))
    fences = end < 0 ? [] : rest.slice(end + 1)
  }
  return lines.join('\n')
}
