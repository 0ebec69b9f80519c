import { isRecord } from '#shared/isRecord.ts'

/** Model vendors refuse a tool whose schema has one of these at its top. */
const REFUSED_AT_TOP = ['anyOf', 'oneOf', 'allOf', 'not', 'enum', 'const', 'if', 'then', 'else']
/** Parts that others in the schema refer to stay where those look for them. */
const KEPT_AT_TOP = ['$schema', '$id', '$defs', 'definitions']

export const WRAPPING_PROPERTY = 'input'

/** At the top, Claude takes only such names of arguments. */
const TAKEN_BY_CLAUDE = /^[\w.-]{1,64}$/

function isRefused(schema: Record<string, unknown>, modelId: string): boolean {
  return REFUSED_AT_TOP.some(key => key in schema)
    || (/claude/i.test(modelId) && Object.keys(schema.properties ?? {}).some(name => !TAKEN_BY_CLAUDE.test(name)))
}

/** How a reference begins, unless it leads to a part that stays at the top. */
const REFERENCE = /"\$ref":"#(?=["/])(?!\/(?:\$defs|definitions)\/)/g

/** Puts a schema that the model cannot take as it is into a property. The arguments of a call then lie in there too. */
export function wrapToolInputSchema({ inputSchema }: { inputSchema: unknown }, modelId = ''): { inputSchema: unknown, wrapped: boolean } {
  if (!isRecord(inputSchema) || !isRefused(inputSchema, modelId))
    return { inputSchema, wrapped: false }
  const isKept = ([key]: [string, unknown]) => KEPT_AT_TOP.includes(key)
  const entries = Object.entries(JSON.parse(JSON.stringify(inputSchema).replace(REFERENCE, `"$ref":"#/properties/${WRAPPING_PROPERTY}`)))
  return {
    wrapped: true,
    inputSchema: {
      ...Object.fromEntries(entries.filter(isKept)),
      type: 'object',
      properties: { [WRAPPING_PROPERTY]: Object.fromEntries(entries.filter(entry => !isKept(entry))) },
      required: [WRAPPING_PROPERTY],
      additionalProperties: false,
    },
  }
}
