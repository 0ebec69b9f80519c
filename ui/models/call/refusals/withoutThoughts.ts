import type { LanguageModelV4Message, LanguageModelV4Prompt } from '@ai-sdk/provider'
import type { Mend } from './askAgain.ts'

/** A message holds thoughts as "reasoning_content" or "reasoning", signatures of Gemini as "extra_content". The "reasoning" of the request itself is how much to think. */
function refusesFields(text: string) {
  return /(?:reasoning|extra)_content|messages.{1,99}\breasoning\b/s.test(text) && /unsupported|not permitted|unexpected property/i.test(text)
}

/** Only the account and the model that have sealed a thought can open it. */
function refusesSeals(text: string) {
  return /\bitem\b.{1,12}\brs_|signature.{1,6}thinking/i.test(text) || (/encrypted.content/i.test(text) && /verif|decrypt/i.test(text))
}

/** Where a refusal repeats the conversation, a thought in it may hold the word "missing" far from the field. */
const missesThoughts = (text: string) => /reasoning_content.{1,40}(?:missing|passed back)|missing .{0,9}reasoning_content/is.test(text)

function holdsThoughts(prompt: LanguageModelV4Prompt) {
  return prompt.some(({ role, content }) => role === 'assistant' && content.some(part => part.type === 'reasoning' || part.providerOptions))
}

function leaveOutThoughts(prompt: LanguageModelV4Prompt): LanguageModelV4Prompt {
  return prompt.map(message => message.role === 'assistant'
    ? { ...message, content: message.content.filter(({ type }) => type !== 'reasoning').map(({ providerOptions, ...part }) => part) }
    : message)
}

const lacksThoughts = ({ role, content }: LanguageModelV4Message) => role === 'assistant' && !content.some(({ type }) => type === 'reasoning')

/** Some servers take no empty thought. */
const SOME_THOUGHT = { type: 'reasoning', text: '…' } as const

function fillInThoughts(prompt: LanguageModelV4Prompt): LanguageModelV4Prompt {
  return prompt.map(message => lacksThoughts(message) ? { ...message, content: [SOME_THOUGHT, ...message.content] } as LanguageModelV4Message : message)
}

/** Some servers refuse a conversation that holds a model's earlier thoughts, others one that lacks them. */
export const fittingThoughts: Mend = {
  tries: 2,
  changeFor(refusal, { prompt }) {
    if ((refusesFields(refusal) || refusesSeals(refusal)) && holdsThoughts(prompt))
      return params => ({ ...params, prompt: leaveOutThoughts(params.prompt) })
    if (missesThoughts(refusal) && prompt.some(lacksThoughts))
      return params => ({ ...params, prompt: fillInThoughts(params.prompt) })
    return undefined
  },
}
