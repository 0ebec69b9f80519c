import type { LanguageModelV4Prompt } from '@ai-sdk/provider'
import type { LanguageModelMiddleware } from 'ai'
import { askAgainMiddleware } from './askAgain.ts'

const REFUSES_PICTURES = /image input is not supported|does not support images|support image input/i
const NOTE = { type: 'text', text: '[A picture that you cannot see; the user sees it]' } as const

function leaveOutPictures(prompt: LanguageModelV4Prompt): LanguageModelV4Prompt {
  return prompt.map(message => message.role === 'user'
    ? { ...message, content: message.content.map(part => part.type === 'file' && part.mediaType.startsWith('image') ? NOTE : part) }
    : message)
}

/** A model that cannot see is asked once more without the pictures: which ones can, only their servers know. */
export function withoutPicturesMiddleware(onLeftOut?: () => void): LanguageModelMiddleware {
  return askAgainMiddleware((params) => {
    let isLeftOut = false
    return (refusal) => {
      if (isLeftOut || !REFUSES_PICTURES.test(refusal))
        return undefined
      isLeftOut = true
      onLeftOut?.()
      return { ...params, prompt: leaveOutPictures(params.prompt) }
    }
  })
}
