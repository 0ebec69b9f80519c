import type { AssistantContent, JSONValue, ToolResultPart } from 'ai'
import type { MessagePart } from '#ui/data/schema/messageParts.ts'

type AssistantPart = Exclude<AssistantContent, string>[number]
export type ToolResultOutput = ToolResultPart['output']

const OUTPUT_TYPES = ['text', 'json', 'error-text', 'error-json', 'content']

const replayData = ({ providerOptions }: { providerOptions?: Record<string, unknown> }) => providerOptions ? { providerOptions: providerOptions as never } : {}

/** Some gateways write the pictures of their models into the text. As letters they would fill the next prompt, and say nothing; what a model has written out itself is shorter. */
const PICTURE_DATA = /(;base64,)[\w+/=]{10000,}/g

/** Cuts a reply where the model waited for a tool: each group but the last ends with a call. */
export function toAssistantPartGroups(parts: readonly MessagePart[], { includeReasoning = true } = {}): { assistantParts: AssistantPart[] }[] {
  const groups: { assistantParts: AssistantPart[] }[] = []
  let open: AssistantPart[] = []
  for (const [index, part] of parts.entries()) {
    if (part.type === 'text') {
      // Between two texts the model has looked something up. Most adapters put them together as they are.
      const gap = parts[index - 1]?.type === 'text' ? '\n\n' : ''
      open.push({ type: 'text', text: gap + part.text.replace(PICTURE_DATA, '$1…'), ...replayData(part) })
    }
    else if (part.type === 'reasoning' && includeReasoning && part.text.trim()) {
      open.push({ type: 'reasoning', text: part.text, ...replayData(part) })
    }
    else if (part.type === 'tool-call') {
      open.push({ type: 'tool-call', toolCallId: part.toolCallId, toolName: part.toolName, input: part.input, ...replayData(part) })
      groups.push({ assistantParts: open })
      open = []
    }
  }
  // Vendors refuse reasoning that nothing follows, as in a reply that reached its limit before its first word.
  const end = open.findLastIndex(({ type }) => type !== 'reasoning') + 1
  return end > 0 ? [...groups, { assistantParts: open.slice(0, end) }] : groups
}

/** A stored result in the form in which a model takes it. */
export function toToolResultOutput(result: unknown): ToolResultOutput {
  if (typeof result === 'object' && result !== null && 'type' in result && OUTPUT_TYPES.includes(result.type as string))
    return result as ToolResultOutput
  if (typeof result === 'string')
    return { type: 'text', value: result }
  try {
    return { type: 'json', value: JSON.parse(JSON.stringify(result ?? null)) as JSONValue }
  }
  catch {
    return { type: 'text', value: String(result) }
  }
}
