/*
 * Runs one small log through reading and filtering, and a generated list through the grouping into
 * blocks.
 */
import { expect, it } from 'vitest'
import { filterLogLines, readLogLines, toLogBlocks } from './logLines.ts'

const LOG = `[2026-01-05T10:20:30.123Z] [error] (storage) Disk full
    at write (file.ts:1)

[2026-01-05T10:20:31.000Z] [silly] tick
2026-01-05 10:20:32.5 from another tool
`

it('reads entries with their level and the local time', () => {
  // The Swedish format is close to the log's own, as in 2026-01-05 10:20:30, and uses the zone of
  // the machine, so the test holds in every zone.
  const local = (time: string) => new Date(time).toLocaleString('sv')
  expect(readLogLines(LOG)).toEqual([
    { level: 'error', text: `[${local('2026-01-05T10:20:30Z')}] [error] (storage) Disk full` },
    { level: 'error', text: '    at write (file.ts:1)' },
    { level: 'debug', text: `[${local('2026-01-05T10:20:31Z')}] [silly] tick` },
    { level: 'debug', text: `${local('2026-01-05T10:20:32Z')} from another tool` },
  ])
  expect(readLogLines(' \n\n')).toEqual([])
})

// The error filter finds two lines, since the indented one takes over the level of its entry.
it.each([[{ level: 'error', search: '' }, 2], [{ level: 'all', search: ' TICK' }, 1], [{ level: 'info', search: '' }, 0]])('filters by %j', (filter, count) => {
  expect(filterLogLines(readLogLines(LOG), filter)).toHaveLength(count)
})

it('loses no line when it joins them', () => {
  const lines = Array.from({ length: 450 }, (_, index) => ({ text: `line ${index}`, level: index === 7 ? 'warn' as const : undefined }))
  const blocks = toLogBlocks(lines)
  expect(blocks.map(({ lineCount, runs }) => [lineCount, runs.length])).toEqual([[200, 3], [200, 1], [50, 1]])
  expect(blocks.flatMap(({ runs }) => runs.map(({ text }) => text)).join('\n')).toBe(lines.map(({ text }) => text).join('\n'))
})
