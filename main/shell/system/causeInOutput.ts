import { stripVTControlCharacters } from 'node:util'

const MAX_LINES = 5

/** Programs put what went wrong at the end, but npm begins with it and ends with advice. */
export function causeInOutput(output: string): string {
  // With its notices npm offers a newer version of itself.
  const lines = stripVTControlCharacters(output).replace(/^npm notice.*\n?/gm, '').trim().split('\n')
  if (/^Node\.js v\d/.test(lines.at(-1)!))
    return errorOfNode(lines) ?? lastOf(lines)
  // Some of npm's lines hold only an error code.
  const linesOfNpm = lines.filter(line => /^npm (?:error|ERR!) \S+ +\S/.test(line))
  return linesOfNpm.length > 0 ? linesOfNpm.slice(0, MAX_LINES).join('\n') : lastOf(lines)
}

/** Many programs print their error with its stack behind it, and end. */
const lastOf = (lines: string[]) => lines.filter(line => !/^\s+at \S/.test(line)).slice(-MAX_LINES).join('\n').trim()

/** Node shows the place in the code with a "^" below, mostly, then the error, its stack, and at last its own version. */
function errorOfNode(lines: string[]): string | undefined {
  const place = lines.findLastIndex(line => /^\s*\^+\s*$/.test(line))
  const start = lines.findIndex((line, index) => index > place && (place < 0 ? /^(?:Uncaught )?[\w.]*(?:Error|Exception)\b/ : /\S/).test(line))
  if (start < 0)
    return undefined
  const error = lines.slice(start, -1)
  const stack = error.findIndex(line => /^\s+at /.test(line))
  return error.slice(0, stack < 0 ? MAX_LINES : Math.min(stack, MAX_LINES)).join('\n').trim()
}
