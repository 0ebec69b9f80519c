import type { Tool, ToolCallRepairFunction } from 'ai'
import { isRecord } from '#shared/isRecord.ts'
import { tryParseJson } from '#ui/core/json.ts'
import { LIVE_CONTEXT_TOOL_PREFIX } from '../internalToolNames.ts'

/** Texts with numbers that may be ids: read as numbers, 12e5 or a very long one would become another id. */
const MAY_HOLD_ID = /\d{16}|(?:^|[\s,:[])-?[\d.]+e[+-]?\d/i

const isOfType: Record<string, (value: unknown) => boolean> = {
  null: value => value === null,
  boolean: value => typeof value === 'boolean',
  integer: Number.isInteger,
  number: value => typeof value === 'number',
  string: value => typeof value === 'string',
  array: Array.isArray,
  object: isRecord,
}

const branchesOf = ({ anyOf, oneOf }: Record<string, unknown>) => [anyOf ?? oneOf ?? []].flat()

/** The types of all values that a schema allows; nothing where it does not name them all. */
function typesOf(schema: unknown): string[] | undefined {
  if (!isRecord(schema) || '$ref' in schema)
    return undefined
  const types = schema.type ? [schema.type].flat() : branchesOf(schema).flatMap(branch => typesOf(branch) ?? [undefined])
  return types.length > 0 && types.every(type => typeof type === 'string' && Object.hasOwn(isOfType, type)) ? types as string[] : undefined
}

/** Goes by types and choices alone. A schema that does not name its types allows everything. */
function allows(schema: unknown, value: unknown): boolean {
  const types = typesOf(schema)
  if (!isRecord(schema) || !types)
    return true
  if (!schema.type)
    return branchesOf(schema).some(branch => allows(branch, value))
  return types.some(type => isOfType[type]!(value))
    && (!Array.isArray(schema.enum) || schema.enum.includes(value))
    && (!Array.isArray(value) || value.every(item => allows(schema.items, item)))
}

/** What a text stands for where no text is allowed. */
function readText(text: string, schema: unknown, onlyReads: boolean): unknown {
  const types = typesOf(schema)
  if (!types || types.includes('string') || MAY_HOLD_ID.test(text))
    return text
  const value = tryParseJson(/^(?:True|False)$/.test(text) ? text.toLowerCase() : text)
  if (typeof value === 'string' || (value === null && text !== 'null'))
    return text
  const fitted = fitToolInput(value, schema, onlyReads)
  return allows(schema, fitted) ? fitted : text
}

/**
 * Models write 5 as "5", a list as a text, and null for what they leave out.
 * `onlyReads`: the tool changes nothing. Any other might take a missing filter for "all", or clear a field that is null.
 */
export function fitToolInput(input: unknown, schema: unknown, onlyReads = false): unknown {
  if (!isRecord(schema))
    return input
  if (typeof input === 'string')
    return readText(input, schema, onlyReads)
  if (Array.isArray(input))
    return input.map(item => fitToolInput(item, schema.items, onlyReads))
  const { properties, required } = schema
  if (!isRecord(input) || !isRecord(properties))
    return input
  const isOptional = (name: string) => !Array.isArray(required) || !required.includes(name)
  const isEmpty = (value: unknown) => value === null || value === '' || value === 'null'
  const isLeftOut = (name: string, value: unknown) => isEmpty(value) && isOptional(name) && !allows(properties[name], value)
  return Object.fromEntries(Object.entries(input)
    .map(([name, value]) => [name, fitToolInput(value, properties[name], onlyReads)] as const)
    .filter(([name, value]) => !onlyReads || !isLeftOut(name, value)))
}

/** Fits a call that one of the program's own tools has refused. Broken JSON stays so: it may have been cut off. */
export const repairToolCall: ToolCallRepairFunction<Record<string, Tool>> = async ({ toolCall, tools, inputSchema }) => {
  const input = tryParseJson(toolCall.input)
  // A provider has already run its own tools.
  if (input === null || toolCall.providerExecuted || !Object.hasOwn(tools, toolCall.toolName))
    return null
  // All of them only read, but for a live context that posts.
  const onlyReads = !toolCall.toolName.startsWith(LIVE_CONTEXT_TOOL_PREFIX)
  return { ...toolCall, input: JSON.stringify(fitToolInput(input, await inputSchema(toolCall), onlyReads)) }
}
