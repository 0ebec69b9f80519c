import { convertUtcTimestampToLocal, formatLogTimestamp } from '#ui/kit/format/dateTime.ts'

export const LOG_LEVELS = ['error', 'warn', 'info', 'debug'] as const
export type LogLevel = typeof LOG_LEVELS[number]
export interface LogLine { text: string, level?: LogLevel }

/** How the desktop process begins an entry; further lines without it belong to the same one. */
const ENTRY = /^\[(\d{4}-\d{2}-\d{2}T[\d:.]+)Z\] \[(\w+)\]/
const LEVEL_OF_NAME: Record<string, LogLevel> = { error: 'error', warn: 'warn', info: 'info', verbose: 'debug', debug: 'debug', silly: 'debug' }

/** The lines of the log file that hold something, their times as the user's clock shows them. */
export function readLogLines(content: string): LogLine[] {
  let level: LogLevel | undefined
  return content.split('\n').filter(line => line.trim()).map((line) => {
    const entry = ENTRY.exec(line)
    if (!entry)
      return { text: formatLogTimestamp(line), level }
    const [, time = '', name = ''] = entry
    level = LEVEL_OF_NAME[name]
    return { text: line.replace(`${time}Z`, convertUtcTimestampToLocal(time)), level }
  })
}

export function filterLogLines(lines: LogLine[], { level, search }: { level: string, search: string }): LogLine[] {
  const text = search.trim().toLowerCase()
  return lines.filter(line => (level === 'all' || line.level === level) && line.text.toLowerCase().includes(text))
}

export interface LogBlock { lineCount: number, runs: { level?: LogLevel, text: string }[] }

const BLOCK_SIZE = 200

/** Neighbouring lines of one level as one text, in blocks that the browser can leave undrawn: a log has tens of thousands. */
export function toLogBlocks(lines: LogLine[]): LogBlock[] {
  const blocks: LogBlock[] = []
  lines.forEach(({ text, level }, index) => {
    if (index % BLOCK_SIZE === 0)
      blocks.push({ lineCount: 0, runs: [] })
    const block = blocks.at(-1)!
    const run = block.runs.at(-1)
    block.lineCount++
    if (run && run.level === level)
      run.text += `\n${text}`
    else
      block.runs.push({ level, text })
  })
  return blocks
}
