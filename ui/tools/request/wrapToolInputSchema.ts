/** Model vendors refuse a tool whose schema has one of these at its top. */
const REFUSED_AT_TOP = ['anyOf', 'oneOf', 'allOf', 'not', 'enum', 'const', 'if', 'then', 'else']
/** Parts that others in the schema refer to stay where those look for them. */
const KEPT_AT_TOP = ['$schema', '$id', '$defs', 'definitions']

export const WRAPPING_PROPERTY = 'input'

/** Puts a schema that models cannot take as it is into a property. The arguments of a call then lie in there too. */
export function wrapToolInputSchema({ inputSchema }: { inputSchema: unknown }): { inputSchema: unknown, wrapped: boolean } {
  if (typeof inputSchema !== 'object' || inputSchema === null || Array.isArray(inputSchema) || !REFUSED_AT_TOP.some(key => key in inputSchema))
    return { inputSchema, wrapped: false }
  const isKept = ([key]: [string, unknown]) => KEPT_AT_TOP.includes(key)
  const entries = Object.entries(inputSchema)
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
