import type { LanguageModelV4Message, LanguageModelV4Prompt, LanguageModelV4ToolResultOutput } from '@ai-sdk/provider'
import { isOwnPrompt } from '../request/ownPrompts.ts'
import { ATTACHED_TEXT, withoutCopies } from './withoutCopies.ts'

export const CUT_MARK = '\n\n[... content truncated ...]\n\n'
const PICTURE_LENGTH = 3000
/** No text is cut to less than this. */
const LEAST_LENGTH = 200

type ChangeText = (text: string) => string

/** What a tool answered as JSON becomes text where it is changed. */
function withChangedOutput(output: LanguageModelV4ToolResultOutput, change: ChangeText): LanguageModelV4ToolResultOutput {
  switch (output.type) {
    case 'text':
    case 'error-text':
      return { ...output, value: change(output.value) }
    case 'json':
    case 'error-json': {
      const text = JSON.stringify(output.value)
      const changed = change(text)
      return changed === text ? output : { type: output.type === 'json' ? 'text' : 'error-text', value: changed }
    }
    case 'content':
      return { ...output, value: output.value.map(part => part.type === 'text' ? { ...part, text: change(part.text) } : part) }
    default:
      return output
  }
}

/** Reasoning that its vendor has signed must stay as it is. */
function withChangedTexts(message: LanguageModelV4Message, change: ChangeText): LanguageModelV4Message {
  if (message.role === 'system')
    return { ...message, content: change(message.content) }
  const content = message.content.map((part) => {
    if (part.type === 'text' || (part.type === 'reasoning' && !part.providerOptions))
      return { ...part, text: change(part.text) }
    return part.type === 'tool-result' ? { ...part, output: withChangedOutput(part.output, change) } : part
  })
  return { ...message, content } as LanguageModelV4Message
}

function textLengths(messages: LanguageModelV4Prompt): number[] {
  const lengths: number[] = []
  messages.forEach(message => withChangedTexts(message, (text) => {
    lengths.push(text.length)
    return text
  }))
  return lengths
}

/** The length of pictures and tool calls, which cannot be cut. */
function fixedLength(messages: LanguageModelV4Prompt): number {
  let sum = 0
  for (const { content } of messages) {
    for (const part of typeof content === 'string' ? [] : content)
      sum += part.type === 'file' ? PICTURE_LENGTH : part.type === 'tool-call' ? JSON.stringify(part.input ?? '').length : 0
  }
  return sum
}

/** In letters. Of a longer text only `longestText` counts. */
export function lengthOf(messages: LanguageModelV4Prompt, longestText = Infinity): number {
  return textLengths(messages).reduce((sum, length) => sum + Math.min(length, longestText), fixedLength(messages))
}

/** Whether a message belongs to the one before it, like those that the program writes in the user's name. */
const followsUp = ({ role, content }: LanguageModelV4Message) => role !== 'user' || isOwnPrompt(content.find(part => part.type === 'text')?.text ?? '')

/** Prompts, each with all that follows it. */
function splitTurns(messages: LanguageModelV4Prompt): LanguageModelV4Prompt[] {
  const turns: LanguageModelV4Prompt[] = []
  for (const message of messages) {
    if (turns.length > 0 && followsUp(message))
      turns.at(-1)!.push(message)
    else
      turns.push([message])
  }
  return turns
}

/** The length to which the longest texts must be cut, so that all fit together. */
function commonLength(lengths: number[], room: number): number {
  let left = room
  for (const [index, length] of lengths.toSorted((a, b) => a - b).entries()) {
    const share = left / (lengths.length - index)
    if (length > share)
      return Math.max(share, LEAST_LENGTH)
    left -= length
  }
  return Infinity
}

/** Takes out the middle. The end is where most questions stand. */
function cutMiddle(text: string, length: number): string {
  if (text.length <= length)
    return text
  const end = Math.floor((length - CUT_MARK.length) / 3)
  let [first, last] = [text.slice(0, 2 * end), text.slice(-end)]
  // Half a number of a table would be another number. A short text may have nothing but one long line.
  if (length >= 3000)
    [first, last] = [first.replace(/\n[^\n]{0,500}$/, ''), last.replace(/^[^\n]{0,500}\n/, '')]
  return `${first}${CUT_MARK}${last}`.toWellFormed()
}

/** Cuts each file and page in a message, or else the whole: with its middle, the first of two drafts would lose its end and get that of the second. */
export function cutText(text: string, length: number, cut = cutMiddle): string {
  if (text.length <= length)
    return text
  const lengths = Array.from(text.matchAll(ATTACHED_TEXT), ([attached]) => attached.length)
  const room = length - text.length + lengths.reduce((sum, length) => sum + length, 0)
  if (lengths.length === 0 || room < lengths.length * LEAST_LENGTH)
    return cut(text, length)
  const share = commonLength(lengths, room)
  return text.replace(ATTACHED_TEXT, attached => cut(attached, share))
}

/*
 * Servers remember the beginning of the last prompt. So a growing conversation is cut in the same places for
 * some turns, and then a little more than it must be.
 */
const inSteps = (length: number, step: number) => Math.ceil(length / step) * step
export const roundedDown = (length: number) => 2 ** (Math.floor(Math.log2(length) * 4) / 4)

/** Brings a prompt down to a length in letters: whole turns go first, but for the latest one and, unless `forgetsFirst`, the first. Then the longest texts are cut. */
export function shortenPrompt(prompt: LanguageModelV4Prompt, length: number, forgetsFirst: boolean): LanguageModelV4Prompt {
  const system = prompt.filter(({ role }) => role === 'system')
  const turns = splitTurns(prompt.filter(({ role }) => role !== 'system'))
  const kept = forgetsFirst ? 0 : 1
  // A longer text counts only this much here: it is cut later rather than dropped.
  const longestText = length / 2
  // A turn frees only what no other one has: a text goes on with the next prompt that repeats it.
  const told = new Map<string, string>()
  withoutCopies(turns.slice(0, kept).flat(), told)
  const freed = turns.slice(kept).toReversed().map(turn => lengthOf(withoutCopies(turn, told), longestText))
  let excess = inSteps(lengthOf(withoutCopies(prompt), longestText) - length, length / 8)
  while (excess > 0 && turns.length > kept + 1) {
    turns.splice(kept, 1)
    excess -= freed.pop()!
  }
  const messages = withoutCopies([...system, ...turns.flat()])
  const textLength = roundedDown(commonLength(textLengths(messages), length - fixedLength(messages)))
  return messages.map(message => withChangedTexts(message, text => cutText(text, textLength)))
}
