import type { LanguageModelV4Prompt } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'
import { askAgainMiddleware } from './askAgain.ts'

/** A message holds thoughts as "reasoning_content" or "reasoning", signatures of Gemini as "extra_content". The "reasoning" of the request itself is how much to think. */
const isRefusal = (text: string) => /(?:reasoning|extra)_content|messages.{1,99}\breasoning\b/s.test(text) && /unsupported|not permitted/i.test(text)

const holdsThoughts = (prompt: LanguageModelV4Prompt) => prompt.some(({ role, content }) => role === 'assistant' && content.some(part => part.type === 'reasoning' || part.providerOptions))

function leaveOutThoughts(prompt: LanguageModelV4Prompt): LanguageModelV4Prompt {
  return prompt.map(message => message.role === 'assistant'
    ? { ...message, content: message.content.filter(({ type }) => type !== 'reasoning').map(({ providerOptions, ...part }) => part) }
    : message)
}

/** Some servers want a model's earlier thoughts back, others refuse a conversation that holds any: these are asked once more without the thoughts. */
export function withoutThoughtsMiddleware(): LanguageModelMiddleware {
  return askAgainMiddleware((params) => {
    let isLeftOut = false
    return (refusal) => {
      if (isLeftOut || !isRefusal(refusal) || !holdsThoughts(params.prompt))
        return undefined
      isLeftOut = true
      return { ...params, prompt: leaveOutThoughts(params.prompt) }
    }
  })
}
