import { logError, logWarn } from '#ui/core/log/log.ts'

/** Reads a JSON column of which old files may hold anything; what cannot be read is null. */
export function parseWorkspaceJsonColumn<T = unknown>(value: unknown, context?: unknown): T | null {
  if (value === undefined || value === null)
    return null
  if (typeof value !== 'string')
    return value as T
  const text = value.trim()
  if (text === 'undefined')
    logWarn('Workspace JSON column contained undefined', context)
  if (['', 'undefined', 'null'].includes(text))
    return null
  try {
    return JSON.parse(text)
  }
  catch (error) {
    logError('Failed to parse workspace JSON column', context, error)
    return null
  }
}
