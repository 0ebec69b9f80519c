import { stripVTControlCharacters } from 'node:util'

const MAX_LINES = 5

/** Programs put what went wrong at the end, but npm begins with it and ends with advice. */
export function causeInOutput(output: string): string {
  const lines = stripVTControlCharacters(output).trim().split('\n')
  // Some hold a code alone.
  const linesOfNpm = lines.filter(line => /^npm (?:error|ERR!) \S+ +\S/.test(line))
  return (linesOfNpm.length > 0 ? linesOfNpm.slice(0, MAX_LINES) : lines.slice(-MAX_LINES)).join('\n').trim()
}
