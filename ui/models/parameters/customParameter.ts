import { isBuiltInParameter } from './parameterDefinitions.ts'

/** Texts of numbers, switches and records become what they say; anything else stays text. */
export function readParameterValue(text: string): unknown {
  const trimmed = text.trim()
  try {
    return JSON.parse(trimmed)
  }
  catch {
    return trimmed
  }
}

export const showParameterValue = (value: unknown): string => typeof value === 'string' ? value : JSON.stringify(value) ?? ''

/** Why a parameter cannot be added under this key, as the key of a text. */
export function findKeyProblem(key: string, params: Record<string, unknown>): string | undefined {
  if (!key)
    return 'modelParams.custom.keyRequired'
  if (isBuiltInParameter(key))
    return 'modelParams.custom.reserved'
  return Object.hasOwn(params, key) ? 'modelParams.custom.exists' : undefined
}
