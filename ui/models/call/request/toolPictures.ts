import type { LanguageModelV4FilePart, LanguageModelV4Prompt, LanguageModelV4ToolResultOutput } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'
import { TOOL_PICTURES } from './ownPrompts.ts'

/** Protocols in which the answer of a tool may hold pictures. In the others it is a text. */
const TAKES_PICTURES = /^anthropic|^google|vertex|bedrock|\.responses$/

/** Takes the files out of a tool's answer and says so in their place. */
function withoutFiles(output: LanguageModelV4ToolResultOutput, note: string, files: LanguageModelV4FilePart[]): LanguageModelV4ToolResultOutput {
  if (output.type !== 'content' || !output.value.some(({ type }) => type === 'file'))
    return output
  const texts = output.value.map((part) => {
    if (part.type === 'text')
      return part.text
    if (part.type === 'file')
      files.push(part as LanguageModelV4FilePart)
    return note
  })
  return { type: 'text', value: texts.join('\n\n') }
}

/** Some servers take no message of the user's right behind a tool's answer. */
const BETWEEN = { role: 'assistant' as const, content: [{ type: 'text' as const, text: '[I look at the file.]' }] }

/** Pictures of tools follow their answers as a message of the user's; a model that cannot see learns that there were some. */
export function moveToolPictures(prompt: LanguageModelV4Prompt, canSee: boolean): LanguageModelV4Prompt {
  const note = canSee ? '[The file follows]' : '[A file that you cannot read; the user sees it]'
  let waiting: LanguageModelV4FilePart[] = []
  return prompt.flatMap((message, index): LanguageModelV4Prompt => {
    if (message.role !== 'tool')
      return [message]
    const content = message.content.map(part => part.type === 'tool-result' ? { ...part, output: withoutFiles(part.output, note, waiting) } : part)
    const answered = { ...message, content }
    // Nothing may stand between tool calls and their answers: pictures wait for the last answer.
    if (prompt[index + 1]?.role === 'tool' || waiting.length === 0)
      return [answered]
    const pictures = waiting.filter(({ mediaType }) => mediaType.startsWith('image'))
    waiting = []
    return canSee && pictures.length > 0 ? [answered, BETWEEN, { role: 'user', content: [{ type: 'text', text: TOOL_PICTURES }, ...pictures] }] : [answered]
  })
}

export function toolPicturesMiddleware(canSee: boolean): LanguageModelMiddleware {
  return {
    specificationVersion: 'v4',
    transformParams: async ({ params, model }) =>
      canSee && TAKES_PICTURES.test(model.provider) ? params : { ...params, prompt: moveToolPictures(params.prompt, canSee) },
  }
}
