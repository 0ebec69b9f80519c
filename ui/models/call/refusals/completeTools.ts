import type { LanguageModelV4FunctionTool } from '@ai-sdk/provider'
import type { Mend } from './askAgain.ts'
import { isRecord } from '#shared/isRecord.ts'

type Schema = LanguageModelV4FunctionTool['inputSchema']

/** OpenAI wants to be told the arguments of each tool, and what each list holds. */
const WANTS_ALL = /schema missing (?:properties|items)/i
/** LM Studio names the place in the request, as JSON within a text. */
const WANTS_PROPERTIES = /parameters\\*",[\\n\s]*"properties/
/** Kimi takes no type beside a list of choices. */
const WANTS_TYPED_CHOICES = /type should be defined in anyOf items/i

const withProperties = (schema: Schema): Schema => ({ ...schema, properties: schema.properties ?? {} })

const isOpenList = (part: unknown) => isRecord(part) && [part.type].flat().includes('array') && part.items === undefined && part.prefixItems === undefined
function withItems(schema: Schema): Schema {
  return JSON.parse(JSON.stringify(schema), (_, part: unknown) => isOpenList(part) ? { ...part as object, items: {} } : part) as Schema
}

function withTypedChoices(schema: Schema): Schema {
  return JSON.parse(JSON.stringify(schema), (_, part: unknown) => {
    if (!isRecord(part) || part.type === undefined || !Array.isArray(part.anyOf))
      return part
    const { type, anyOf, ...others } = part
    const choices = anyOf as Schema[]
    // The whole of a tool's parameters must stay an object.
    return type === 'object'
      ? { ...others, type, properties: Object.assign({}, ...choices.map(choice => choice.properties), others.properties) as object }
      : { ...others, anyOf: choices.map(choice => ({ type, ...choice })) }
  }) as Schema
}

function completionFor(refusal: string): ((schema: Schema) => Schema) | undefined {
  if (WANTS_ALL.test(refusal))
    return schema => withProperties(withItems(schema))
  if (WANTS_PROPERTIES.test(refusal))
    return withProperties
  return WANTS_TYPED_CHOICES.test(refusal) ? withTypedChoices : undefined
}

/** Completes the parameters of tools only for a server that refuses them as they are: llama.cpp reads "items: {}" as "records only", and its models could no longer fill a list of words. */
export const completeTools: Mend = {
  changeFor(refusal, { tools = [] }) {
    const complete = completionFor(refusal)
    if (tools.length === 0 || !complete)
      return undefined
    return params => ({ ...params, tools: params.tools?.map(tool => tool.type === 'function' ? { ...tool, inputSchema: complete(tool.inputSchema) } : tool) })
  },
}
