import type { LanguageModelV4Prompt } from '@ai-sdk/provider'

/** The text of a file or page that is attached to a prompt. */
export const ATTACHED_TEXT = /(?<=<(FILE_CONTENT|WEB_PAGE)>\n)[\s\S]*?(?=\n<\/\1>)/g
/** Shorter texts are hardly longer than the note in their place. */
const LEAST_LENGTH = 1000

const noteInPlaceOf = (text: string) => `[You already have this text. It stands further up in the conversation and begins with "${text.slice(0, 100).toWellFormed()}"]`

/** Leaves out attached texts that an earlier message has: the files of a persona stand at each of its prompts. All texts of the messages join those in `told`. */
export function withoutCopies(prompt: LanguageModelV4Prompt, told = new Set<string>()): LanguageModelV4Prompt {
  return prompt.map((message) => {
    if (message.role !== 'user')
      return message
    const own: string[] = []
    const leaveOutCopies = (text: string) => text.replace(ATTACHED_TEXT, (attached) => {
      own.push(attached)
      return attached.length >= LEAST_LENGTH && told.has(attached) ? noteInPlaceOf(attached) : attached
    })
    const content = message.content.map(part => part.type === 'text' ? { ...part, text: leaveOutCopies(part.text) } : part)
    own.forEach(text => told.add(text))
    return { ...message, content }
  })
}
