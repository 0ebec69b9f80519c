import { isRecord } from '#shared/isRecord.ts'
import { parseWorkspaceJsonColumn } from '#ui/data/database/parseWorkspaceJsonColumn.ts'

/** Values of version 1, of which nobody knows what wrote them. */

export const textOf = (value: unknown): string => typeof value === 'string' ? value : typeof value === 'number' ? String(value) : ''
export const numberOf = (value: unknown): number => Number.isFinite(Number(value)) ? Number(value) : 0

type OldRecord = Record<string, unknown>

/** Both also read what is stored as JSON text. */
export function recordOf(value: unknown): OldRecord {
  const parsed = parseWorkspaceJsonColumn(value)
  return isRecord(parsed) ? parsed : {}
}

export function recordsOf(value: unknown): OldRecord[] {
  const parsed = parseWorkspaceJsonColumn(value)
  return Array.isArray(parsed) ? parsed.filter(isRecord) : []
}

const FIRST_DATE = Date.UTC(2000)
const DAY = 86_400_000
/** Below it a number counts seconds. */
const FIRST_MILLISECONDS = 1e11

/** Seconds, milliseconds or a text, which is in UTC unless it says otherwise. No date when it cannot be one. */
export function dateOf(value: unknown): Date | undefined {
  const text = textOf(value).trim()
  const number = Number(text || Number.NaN)
  const hasZone = /Z$|[+-]\d\d:?\d\d$/i.test(text)
  const date = Number.isNaN(number)
    ? new Date(hasZone || !text.includes(':') ? text : `${text.replace(' ', 'T')}Z`)
    : new Date(number < FIRST_MILLISECONDS ? number * 1000 : number)
  return date.getTime() > FIRST_DATE && date.getTime() < Date.now() + DAY ? date : undefined
}

/** Models were named with their provider before them. */
export const modelIdOf = (value: unknown): string => textOf(value).split('::').at(-1)!
