/*
 * Reads loosely typed settings into options of one shape. Each entry goes through
 * readConfigOption, which reads its choices with readChoices, and a group sends its own list
 * through there again. What cannot be read becomes undefined and is filtered out, so one bad entry
 * does not cost the others.
 */
import type { ACPConfigOption, ACPConfigOptionChoice, ACPConfigOptionChoiceGroup, ACPConfigValue } from '#shared/agents/configOptions.ts'
import { flattenACPConfigOptionChoices } from '#shared/agents/configOptions.ts'
import { isRecord } from '#shared/isRecord.ts'

export type Fields = Record<string, unknown>

const isPresent = (value: unknown) => value !== undefined && value !== null

/**
 * Blank text gives undefined just like a value that is no text, so callers can name a fallback
 * with ??.
 */
export const trimmed = (value: unknown) => typeof value === 'string' && value.trim() ? value.trim() : undefined

/** The first value that is present; nothing when it is no text. */
export const firstName = (...names: unknown[]) => trimmed(names.find(isPresent))

/**
 * Only null and undefined count as missing; 0, false and an empty string are returned.
 */
export const firstPresent = (...values: unknown[]) => values.find(isPresent)

/**
 * Null is a value of its own here, so callers must compare the result with undefined.
 */
export function readConfigValue(value: unknown): ACPConfigValue | undefined {
  return value === null || ['string', 'number', 'boolean'].includes(typeof value) ? value as ACPConfigValue : undefined
}

function readChoice(choice: unknown): ACPConfigOptionChoice | ACPConfigOptionChoiceGroup | undefined {
  // A bare value such as 'high' is both the value and the name of its choice.
  if (isPresent(choice) && readConfigValue(choice) !== undefined)
    return { value: choice as ACPConfigValue, name: String(choice) }
  if (!isRecord(choice))
    return undefined
  const group = trimmed(choice.group)
  if (group && Array.isArray(choice.options)) {
    // Flattened, so that a group holds plain choices; a group left without any is dropped.
    const options = flattenACPConfigOptionChoices(readChoices(choice.options))
    return options.length > 0 ? { group, name: firstName(choice.name, choice.label) ?? group, options } : undefined
  }
  const value = readConfigValue(choice.value)
  const description = trimmed(choice.description)
  return value === undefined ? undefined : { value, name: firstName(choice.name, choice.label) ?? String(value), ...description && { description } }
}

function readChoices(choices: unknown): NonNullable<ACPConfigOption['options']> {
  return Array.isArray(choices) ? choices.map(readChoice).filter(choice => choice !== undefined) : []
}

export function readConfigOption(option: unknown): ACPConfigOption | undefined {
  const id = isRecord(option) ? trimmed(option.id) : undefined
  if (!isRecord(option) || !id)
    return undefined
  const category = trimmed(option.category)
  const description = trimmed(option.description)
  const currentValue = readConfigValue(option.currentValue)
  // An empty result is left out below, which lets merge in agentSession.ts fill in the choices
  // from a separate model list.
  const options = readChoices(option.options)
  return {
    id,
    name: firstName(option.name, option.label) ?? id,
    ...category && { category },
    ...description && { description },
    type: trimmed(option.type) ?? 'select',
    ...currentValue !== undefined && { currentValue },
    ...options.length > 0 && { options },
  }
}

/** What an agent says of its settings; what is malformed is left out. */
export function readConfigOptions(options: unknown): ACPConfigOption[] {
  return Array.isArray(options) ? options.map(readConfigOption).filter(option => option !== undefined) : []
}
