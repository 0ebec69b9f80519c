import type { ModelMessage, Tool } from 'ai'
import { dynamicTool, jsonSchema } from 'ai'

const former = dynamicTool({
  description: 'Not available any more.',
  inputSchema: jsonSchema({ type: 'object' }),
  execute: async () => 'This tool is not available any more.',
})

/** The tools that a conversation has called. Those that the vendor runs itself need no names. */
export function formerTools(messages: readonly ModelMessage[]): Record<string, Tool> {
  const parts = messages.flatMap(({ role, content }) => role === 'assistant' && typeof content !== 'string' ? content : [])
  return Object.fromEntries(parts.flatMap(part => part.type === 'tool-call' && !part.providerExecuted ? [[part.toolName, former]] : []))
}
