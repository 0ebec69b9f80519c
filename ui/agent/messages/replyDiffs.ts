import type { ACPFileDiff } from '#shared/agents/sessionEvents.ts'
import { fenceDiff } from './fenceDiff.ts'

/** A whole block of code with its marks; longer marks may hold shorter ones. */
const FENCE = /^(`{3,}(?!.*`)|~{3,}(?!~))(.*)\n([\s\S]*?)^\1[`~]*[ \t]*$/gm

/** Git puts a name with other than English letters into quotation marks, and writes these letters as octal bytes. */
function nameOf(diff: string, sign: string): string | undefined {
  const [, mark, name] = new RegExp(`^\\${sign}{3} ("?)(?:[ab]/)?([^\\t\\n]+?)\\1(?:\\t.*)?$`, 'm').exec(diff) ?? []
  const decode = (bytes: string) => new TextDecoder().decode(Uint8Array.from(bytes.slice(1).split('\\'), octal => Number.parseInt(octal, 8)))
  return mark ? name!.replace(/(?:\\[0-7]{3})+/g, decode) : name
}

/** File by file. Nothing where one has no name or no changed lines: that is an example rather than a change. */
function readFiles(text: string): ACPFileDiff[] | undefined {
  const pieces = text.split(/^diff --git /m.test(text) ? /^(?=diff --git )/m : /^(?=--- .+\n\+\+\+ )/m).filter(piece => piece.trim())
  const files = pieces.flatMap((diff) => {
    const path = [nameOf(diff, '+'), nameOf(diff, '-')].find(name => name && name !== '/dev/null')
    return path && /^@@ /m.test(diff) ? [{ path, diff }] : []
  })
  return files.length > 0 && files.length === pieces.length ? files : undefined
}

export interface ReplyPiece { text: string, files?: ACPFileDiff[] }

/** A text cut at the diffs that stand in it. */
export function cutAtDiffs(text: string): ReplyPiece[] {
  const pieces: ReplyPiece[] = []
  let end = 0
  for (const { index, 0: block, 2: info, 3: code } of text.matchAll(FENCE)) {
    // Without a language, a block may hold a command above its diff, or its other output below it.
    const isDiff = info!.trim() ? /^\s*(?:diff|patch)\b/i.test(info!) : fenceDiff(code!) !== code
    const files = isDiff ? readFiles(code!) : undefined
    if (!files)
      continue
    pieces.push({ text: text.slice(end, index) }, { text: code!, files })
    end = index + block.length
  }
  return [...pieces, { text: text.slice(end) }].filter(piece => piece.text.trim())
}

/** The files of a text that is nothing but a diff: shown as files, all other words would be lost, also a file's former name or mode. */
export function readDiff(text: string): ACPFileDiff[] | undefined {
  const pieces = /^(?:rename|copy|old mode) /m.test(text) ? [] : cutAtDiffs(fenceDiff(text))
  return pieces.length === 1 ? pieces[0]!.files : undefined
}
