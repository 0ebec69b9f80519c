/*
 * Translates the AI SDK's prompts and tools into the server's chat format. Each prompt message is
 * converted by its role, and the results are flattened into one list in the same order. Tools are
 * handled apart: functions are rewritten, while those the server cannot run become warnings.
 */
import type { LanguageModelV4CallOptions, LanguageModelV4FilePart, LanguageModelV4Message, LanguageModelV4ToolResultOutput, SharedV4Warning } from '@ai-sdk/provider'
import { UnsupportedFunctionalityError } from '@ai-sdk/provider'
import { convertToBase64 } from '@ai-sdk/provider-utils'

interface OllamaToolCall { id?: string, type: 'function', function: { name: string, arguments: unknown } }

interface OllamaMessage {
  role: 'system' | 'user' | 'assistant' | 'tool'
  content: string
  images?: string[]
  thinking?: string
  tool_calls?: OllamaToolCall[]
  tool_call_id?: string
  tool_name?: string
}

type Parts = Exclude<LanguageModelV4Message['content'], string>

/**
 * Keeps the order of the parts and leaves the joining to the caller, since user and assistant
 * texts are joined differently.
 */
const textsOf = (parts: Parts, type: 'text' | 'reasoning') => parts.flatMap(part => part.type === type ? (part as { text: string }).text : [])

/**
 * Bytes are encoded as base64, and text data is passed on as it stands. Other kinds, such as a
 * URL, throw, because nothing here downloads them.
 */
function imageOf({ data }: LanguageModelV4FilePart): string {
  if (data.type === 'data')
    return convertToBase64(data.data)
  if (data.type === 'text')
    return data.text
  throw new UnsupportedFunctionalityError({ functionality: 'Image URLs in user messages' })
}

const isImage = (part: Parts[number]): part is LanguageModelV4FilePart => part.type === 'file' && part.mediaType.startsWith('image')

function textOfOutput(output: LanguageModelV4ToolResultOutput): string {
  // A denied call still gets an answer in words, so the model learns why there is no result.
  const value = output.type === 'execution-denied' ? output.reason ?? 'The user has denied this call.' : output.value
  // Strings go out without quotes, while objects and lists become JSON. Null counts as an object
  // here and gives the text "null".
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

/**
 * Returns a list because one tool message may hold several results, each of which becomes a
 * message of its own, or none at all.
 */
function convertMessage(message: LanguageModelV4Message): OllamaMessage[] {
  switch (message.role) {
    case 'system':
      return [{ role: 'system', content: message.content }]
    case 'user': {
      const images = message.content.filter(isImage).map(imageOf)
      // Separate text parts are set apart by a blank line. An undefined list of images vanishes
      // when the message is turned into JSON, so a plain text message has no such field.
      return [{ role: 'user', content: textsOf(message.content, 'text').join('\n\n'), images: images.length > 0 ? images : undefined }]
    }
    case 'assistant': {
      const calls = message.content.flatMap((part): OllamaToolCall[] => part.type === 'tool-call'
        ? [{ id: part.toolCallId, type: 'function', function: { name: part.toolName, arguments: part.input } }]
        : [])
      return [{
        role: 'assistant',
        // Reasoning may come in the middle of a sentence.
        content: textsOf(message.content, 'text').join(''),
        thinking: textsOf(message.content, 'reasoning').join('') || undefined,
        tool_calls: calls.length > 0 ? calls : undefined,
      }]
    }
    case 'tool':
      return message.content.flatMap((part): OllamaMessage[] => part.type === 'tool-result'
        ? [{ role: 'tool', content: textOfOutput(part.output), tool_call_id: part.toolCallId, tool_name: part.toolName }]
        : [])
    default:
      throw new Error(`Unsupported role: ${(message as { role: string }).role}`)
  }
}

export const convertToOllamaMessages = (prompt: LanguageModelV4CallOptions['prompt']): OllamaMessage[] => prompt.flatMap(convertMessage)

/** The tools in the server's form. It has no way to be told that it must call one, except a certain one. */
export function prepareOllamaTools({ tools = [], toolChoice }: Pick<LanguageModelV4CallOptions, 'tools' | 'toolChoice'>) {
  const warnings: SharedV4Warning[] = tools.flatMap(tool => tool.type === 'provider' ? [{ type: 'unsupported', feature: `tool ${tool.name}` }] : [])
  const functions = tools.flatMap(tool => tool.type === 'function'
    ? [{ type: 'function', function: { name: tool.name, description: tool.description, parameters: tool.inputSchema } }]
    : [])
  const choice = toolChoice?.type ?? 'auto'
  // Checked before the early return below, so an unknown choice throws even when there are no
  // tools.
  if (!['auto', 'required', 'none', 'tool'].includes(choice))
    throw new UnsupportedFunctionalityError({ functionality: `Unsupported tool choice type: ${choice}` })
  // For "none" the tools are withheld altogether, but warnings about provider tools are still
  // returned.
  if (functions.length === 0 || choice === 'none')
    return { warnings }
  return {
    tools: functions,
    tool_choice: toolChoice?.type === 'tool' ? { type: 'function', function: { name: toolChoice.toolName } } : undefined,
    warnings,
  }
}
