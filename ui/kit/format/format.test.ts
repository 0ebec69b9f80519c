/*
 * Checks how ages, timestamps, message times and amounts are written, with the clock set to local
 * noon on 15 June 2025 for each test. Tests that switch the global language set it back before
 * they assert, so a failed expectation does not carry the language into the next test. Whitespace
 * is matched loosely or replaced, because Intl may put special spaces between number, unit and
 * time.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { i18n } from '#ui/core/i18n/i18n.ts'
import { BASE_LOCALE } from '#ui/core/i18n/localeCodes.ts'
import { convertUtcTimestampToLocal, formatChatTimestamp, formatDurationSeconds, formatLogTimestamp } from './dateTime.ts'
import { formatDecimal, formatDollars, useNumberFormats } from './numbers.ts'
import { formatRelativeTime } from './relativeTime.ts'

const now = new Date(2025, 5, 15, 12, 0, 0)
const minute = 60_000
const hour = 60 * minute
const day = 24 * hour

beforeEach(() => void vi.useFakeTimers({ now }))
afterEach(() => void vi.useRealTimers())

describe('ages', () => {
  // Days are counted between local midnights, not in blocks of 24 hours: 47 hours before noon on
  // the 15th is 13:00 on the 13th, hence two days, while 36 hours reaches only the 14th. Larger
  // units round down: 29 days are 4 weeks, 364 days are 12 months of 30.
  it.each([
    [-hour, 'just now'],
    [59_000, 'just now'],
    [minute, '1 minute ago'],
    [24 * hour - minute, '23 hours ago'],
    [day, 'yesterday'],
    [36 * hour, 'yesterday'],
    [47 * hour, '2 days ago'],
    [48 * hour, '2 days ago'],
    [29 * day, '4 weeks ago'],
    [30 * day, '1 month ago'],
    [364 * day, '12 months ago'],
    [365 * day, '1 year ago'],
  ])('writes the age of %i ms as %s', (age, text) => {
    expect(formatRelativeTime(new Date(now.getTime() - age))).toBe(text)
  })

  it('are told in the program\'s language', () => {
    i18n.global.locale.value = 'ja-JP' as typeof BASE_LOCALE
    const texts = [3 * minute, day, 2 * day].map(age => formatRelativeTime(new Date(now.getTime() - age)))
    i18n.global.locale.value = BASE_LOCALE
    expect(texts.map(text => text.replaceAll(/\s/g, ''))).toEqual(['3分前', '昨日', '2日前'])
  })
})

describe('timestamps', () => {
  const local = convertUtcTimestampToLocal('2025-01-05T10:20:30.123')

  it('turns UTC into local time and drops the fraction', () => {
    const date = new Date(Date.UTC(2025, 0, 5, 10, 20, 30))
    // A date with a time but no zone is parsed as local, so comparing instants holds in whatever
    // time zone the tests run.
    expect(new Date(local.replace(' ', 'T')).getTime()).toBe(date.getTime())
    expect(local).toHaveLength(19)
  })

  // The first two match the pattern only in part and 'today' not at all; month 13 has the right
  // shape but gives an invalid date.
  it.each(['2025-01-05 10:20:30Z', '2025-01-05 10:20:30 ok', '2025-13-45 10:20:30', 'today'])('leaves %s as it is', (text) => {
    expect(convertUtcTimestampToLocal(text)).toBe(text)
  })

  it.each([
    ['2025-01-05 10:20:30.123\tstarted', `${local}\tstarted`],
    ['2025-01-05 10:20:30.123', local],
    ['2025-01-05 10:20:30Z started', '2025-01-05 10:20:30Z started'],
    ['started 2025-01-05 10:20:30', 'started 2025-01-05 10:20:30'],
  ])('localises the start of the log line %j', (line, expected) => {
    expect(formatLogTimestamp(line)).toBe(expected)
  })
})

describe('message times', () => {
  // At one minute past midnight, 23:59 is two minutes old and yet yesterday: the calendar day
  // decides, not the distance.
  const midnight = new Date(2025, 5, 15, 0, 1)
  it.each([
    ['today', new Date(2025, 5, 15, 0, 0), /^12:00\sAM$/],
    ['yesterday, two minutes before', new Date(2025, 5, 14, 23, 59), /^Yesterday, 11:59\sPM$/],
    ['tomorrow', new Date(2025, 5, 16, 9, 5), /^Jun 16, 9:05\sAM$/],
    ['last year', new Date(2024, 5, 14, 9, 5), /^Jun 14, 2024, 9:05\sAM$/],
  ])('of %s', (_, date, text) => {
    expect(formatChatTimestamp({ date, locale: 'en-US', now: midnight })).toMatch(text)
  })

  it('falls back to the language of the system for a malformed tag', () => {
    expect(formatChatTimestamp({ date: midnight, locale: 'not a tag', now: midnight })).not.toBe('')
  })
})

// The unit is chosen before rounding, so 0.9996 stays in milliseconds and becomes 1000ms, not 1s.
it.each([[0.25, '250ms'], [0.9996, '1000ms'], [1, '1s'], [12.34, '12.3s'], [-1, ''], [Number.NaN, '']])('writes %s seconds as %j', (seconds, text) => {
  expect(formatDurationSeconds(seconds)).toBe(text)
})

it('writes amounts in the program\'s language', () => {
  i18n.global.locale.value = 'es-ES' as typeof BASE_LOCALE
  const texts = [formatDecimal(3), formatDollars(4.94), useNumberFormats().getCompactNotation(15_000), formatDurationSeconds(2.5)]
  i18n.global.locale.value = BASE_LOCALE
  expect(texts.map(text => text.replaceAll(/\s/g, ' '))).toEqual(['3,00', '4,94 $', '15 mil', '2,5s'])
})
