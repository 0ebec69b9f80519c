import type { LanguageModelV4Prompt } from '@ai-sdk/provider'

/** The text of a file or page that is attached to a prompt. The first group is the file's name. */
export const ATTACHED_TEXT = /(?<=(?:<FILE_NAME>\n(.*)\n<\/FILE_NAME>\n)?<(FILE_CONTENT|WEB_PAGE)>\n)[\s\S]*?(?=\n<\/\2>)/g
/** Shorter texts are hardly longer than the note in their place. */
const LEAST_LENGTH = 1000

function noteInPlaceOf(text: string) {
  return `[You already have this text. It is the latest one further up in the conversation that has this name and begins with "${text.slice(0, 100).toWellFormed()}"]`
}

/**
 * Leaves out attached texts that an earlier message has: the files of a persona stand at each of its prompts.
 * `told` holds the latest text for each note. A new draft often has the name and the beginning of the old one,
 * and the model must know which of them is meant.
 */
export function withoutCopies(prompt: LanguageModelV4Prompt, told = new Map<string, string>()): LanguageModelV4Prompt {
  return prompt.map((message) => {
    if (message.role !== 'user')
      return message
    const own = new Map<string, string>()
    const leaveOutCopies = (text: string) => text.replace(ATTACHED_TEXT, (attached: string, name = '') => {
      const note = noteInPlaceOf(attached)
      const isCopy = told.get(name + note) === attached && !own.has(name + note)
      own.set(name + note, attached)
      return isCopy && attached.length >= LEAST_LENGTH ? note : attached
    })
    const content = message.content.map(part => part.type === 'text' ? { ...part, text: leaveOutCopies(part.text) } : part)
    own.forEach((text, note) => told.set(note, text))
    return { ...message, content }
  })
}
