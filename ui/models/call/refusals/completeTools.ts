import type { LanguageModelV4FunctionTool } from '@ai-sdk/provider'
import type { Mend } from './askAgain.ts'
import { isRecord } from '#shared/isRecord.ts'

type Schema = LanguageModelV4FunctionTool['inputSchema']

/** OpenAI wants to be told the arguments of each tool, and what each list holds. */
const WANTS_ALL = /schema missing (?:properties|items)/i
/** LM Studio names the place in the request, as JSON within a text. */
const WANTS_PROPERTIES = /parameters\\*",[\\n\s]*"properties/

const withProperties = (schema: Schema): Schema => ({ ...schema, properties: schema.properties ?? {} })

const isOpenList = (part: unknown) => isRecord(part) && [part.type].flat().includes('array') && part.items === undefined && part.prefixItems === undefined
function withItems(schema: Schema): Schema {
  return JSON.parse(JSON.stringify(schema), (_, part: unknown) => isOpenList(part) ? { ...part as object, items: {} } : part) as Schema
}

/** Completes the parameters of tools only for a server that refuses them as they are: llama.cpp reads "items: {}" as "records only", and its models could no longer fill a list of words. */
export const completeTools: Mend = {
  changeFor(refusal, { tools = [] }) {
    const wantsAll = WANTS_ALL.test(refusal)
    if (tools.length === 0 || !(wantsAll || WANTS_PROPERTIES.test(refusal)))
      return undefined
    const complete = (schema: Schema) => withProperties(wantsAll ? withItems(schema) : schema)
    return params => ({ ...params, tools: params.tools?.map(tool => tool.type === 'function' ? { ...tool, inputSchema: complete(tool.inputSchema) } : tool) })
  },
}
