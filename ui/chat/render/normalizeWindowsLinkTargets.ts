/**
 * Rewrites markdown links whose target begins with a Windows drive, so that backslashes become
 * slashes. The text goes line by line past fenced and indented code, then piece by piece past code
 * between backticks, and only what remains is searched for targets. A target in angle brackets is
 * tried before a bare one.
 */
const DRIVE = /^[a-z]:[\\/]/i

interface Target { path: string, end: number }

function readAngleTarget(text: string, start: number): Target | undefined {
  const close = text.indexOf('>', start)
  if (text[start] === '<' && DRIVE.test(text.slice(start + 1, start + 4)) && close > 0 && text[close + 1] === ')')
    return { path: text.slice(start + 1, close), end: close + 2 }
}

function readBareTarget(text: string, start: number): Target | undefined {
  if (!DRIVE.test(text.slice(start, start + 3)))
    return
  // Brackets within a path are counted: in `C:\a (1)\b.md)` the first `)` brings the depth from 1
  // to 0, and the second ends the target.
  let depth = 0
  for (let at = start; at < text.length; at++) {
    if (text[at] === '(')
      depth++
    else if (text[at] === ')' && depth-- === 0)
      return { path: text.slice(start, at), end: at + 1 }
  }
}

function rewriteTargets(text: string): string {
  let result = ''
  let at = 0
  for (let link = text.indexOf(']('); link >= 0; link = text.indexOf('](', at)) {
    const target = readAngleTarget(text, link + 2) ?? readBareTarget(text, link + 2)
    const path = target?.path.replaceAll('\\', '/')
    result += `${text.slice(at, link)}](`
    // A path with blanks needs angle brackets, or markdown would end the target at the first
    // blank.
    if (path)
      result += /\s/.test(path) ? `<${path}>)` : `${path})`
    at = target?.end ?? link + 2
  }
  return result + text.slice(at)
}

function rewriteOutsideCode(line: string): string {
  let result = ''
  let at = 0
  for (const { 0: ticks, index } of line.matchAll(/`+/g)) {
    // This run lies within code that was already copied, or is its end.
    if (index < at)
      continue
    const close = line.indexOf(ticks, index + ticks.length)
    result += rewriteTargets(line.slice(at, index))
    if (close < 0)
      return result + line.slice(index)
    at = close + ticks.length
    result += line.slice(index, at)
  }
  return result + rewriteTargets(line.slice(at))
}

/** Makes `[notes](C:\My Docs\a.md)` a link that markdown can read. Code stays as it is. */
export function normalizeWindowsLinkTargets(markdown: string): string {
  if (!/\]\(<?[a-z]:[\\/]/i.test(markdown))
    return markdown
  let fence: string | undefined
  // The group keeps the line breaks as entries of their own, so joining restores them, `\r\n`
  // included.
  return markdown.split(/(\r?\n)/).map((line) => {
    if (/^(?: {4}|\t)/.test(line))
      return line
    const marker = /^\s*(`{3,}|~{3,})/.exec(line)?.[1]
    if (fence) {
      if (marker?.startsWith(fence))
        fence = undefined
      return line
    }
    fence = marker
    return marker ? line : rewriteOutsideCode(line)
  }).join('')
}
